/*
 * Finds the audio host's program and checks that it can be run, with an error code of its own for
 * a missing file and for one without permission.
 */
import { accessSync, constants, existsSync } from "node:fs";
import { AUDIO_HOST_REBUILD_COMMAND, AudioSidecarError } from "@corvane/agent";
import type { DesktopApp } from "@corvane/desktop";
import { type LocateContext, locateContextOf, resolveNativeProgram } from "./nativeProgram.ts";

export const AUDIO_HOST_BINARY_BASENAME = "ravo-audio-host";
const AUDIO_HOST = { name: AUDIO_HOST_BINARY_BASENAME, overrideVariable: "RAVO_AUDIO_HOST_PATH" };

export function resolveAudioHostPath(context: LocateContext): string {
  return resolveNativeProgram(AUDIO_HOST, context);
}

export function resolveAudioHostPathForApp(app: Pick<DesktopApp, "isPackaged" | "path">): string {
  return resolveAudioHostPath(locateContextOf(app));
}

/**
 * Returns nothing and throws if the program can't be used. Existence is checked first, as
 * `accessSync` would fail for a missing file too and blur the two cases.
 */
export function assertAudioHostBinaryUsable(binaryPath: string): void {
  if (!existsSync(binaryPath)) {
    throw new AudioSidecarError(
      "binary_not_found",
      `ravo-audio-host binary not found at ${binaryPath}. Build with: ${AUDIO_HOST_REBUILD_COMMAND} or set ` +
        "RAVO_AUDIO_HOST_PATH (dev only).",
      { binaryPath },
    );
  }
  // Windows has no executable bit that this check could test.
  if (process.platform === "win32") return;
  try {
    accessSync(binaryPath, constants.X_OK);
  } catch (cause) {
    const message = `ravo-audio-host is not executable at ${binaryPath}`;
    throw new AudioSidecarError("binary_not_executable", message, { binaryPath, cause });
  }
}
