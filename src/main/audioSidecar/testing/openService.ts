/*
 * Opens an audio service for a test and collects the events and lifecycle records that it reports,
 * so that the test can look into both arrays afterwards.
 */
import { join } from "node:path";
import type { SidecarEventLine } from "@corvane/agent";
import { onTestFinished } from "vitest";
import { temporaryDirectory } from "../../localProject/testing/openTestStore.ts";
import { setUserDataDirectory } from "../../localProject/userDataDirectory.ts";
import { resolveAudioHostPath } from "../audioHostProgram.ts";
import { AudioSidecarService } from "../audioSidecarService.ts";
import type { AudioHostLifecycleRecord } from "../hostLifecycle.ts";
import type { HostSupervisorOptions } from "../hostSupervisor.ts";
import { quietHost } from "./quietHost.ts";

/**
 * Four levels up from src/main/audioSidecar/testing is the folder that contains src.
 */
const root = join(import.meta.dirname, "..", "..", "..", "..");

/** The service with the real audio host, which ends with the test. */
export function openService(options: Partial<HostSupervisorOptions> = {}) {
  quietHost();
  const userDataPath = options.userDataPath ?? temporaryDirectory();
  // Code that asks for the user data directory by itself must get the same folder as the service.
  setUserDataDirectory(userDataPath);
  const events: SidecarEventLine[] = [];
  const records: AudioHostLifecycleRecord[] = [];
  const service = new AudioSidecarService({
    resolveBinaryPath: () => resolveAudioHostPath({ isPackaged: false, appPath: root, resourcesPath: root }),
    userDataPath,
    transportMode: "socket",
    // The test's options are spread after this, so one that brings its own listener finds records
    // empty.
    onHostLifecycleEvent: (record) => records.push(record),
    ...options,
  });
  service.host.setEventBroadcaster((event) => events.push(event));
  onTestFinished(() => service.shutdown());
  return { service, userDataPath, events, records };
}
