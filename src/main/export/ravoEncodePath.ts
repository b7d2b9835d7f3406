/*
 * Finds the encoder program and checks that it is there and may be executed. Both ways to fail the
 * check become export errors with the code render_failed.
 */
import { accessSync, constants, existsSync } from "node:fs";
import type { DesktopApp } from "@corvane/desktop";
import { type LocateContext, locateContextOf, resolveNativeProgram } from "../audioSidecar/index.ts";
import { ExportServiceError } from "./exportErrors.ts";

export const RAVO_ENCODE_BINARY_BASENAME = "ravo-encode";
/**
 * The variable counts only outside a packaged build; a packaged one takes the encoder from its
 * resources.
 */
const ENCODER = { name: RAVO_ENCODE_BINARY_BASENAME, overrideVariable: "RAVO_ENCODE_PATH" };

export function resolveRavoEncodePath(context: LocateContext): string {
  return resolveNativeProgram(ENCODER, context);
}

export function resolveRavoEncodePathForApp(app: Pick<DesktopApp, "isPackaged" | "path">): string {
  return resolveRavoEncodePath(locateContextOf(app));
}

export function assertRavoEncodeBinaryUsable(binaryPath: string): void {
  if (!existsSync(binaryPath)) {
    throw new ExportServiceError(
      `ravo-encode binary not found at ${binaryPath}. Build with: npm install or set RAVO_ENCODE_PATH (dev only).`,
      "render_failed",
    );
  }
  // X_OK tests nothing on Windows beyond existence, which is already known here.
  if (process.platform === "win32") return;
  try {
    accessSync(binaryPath, constants.X_OK);
  } catch (cause) {
    throw new ExportServiceError(`ravo-encode is not executable at ${binaryPath}`, "render_failed", {}, cause);
  }
}
