import type { SidecarEventLine } from "@corvane/agent";
import type { DesktopApp } from "@corvane/desktop";
import { appendStudioSidecarStderr, emitStudioDiagnostic } from "../diagnostics/studioDiagnostics.ts";
import { getUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { resolveAudioHostPathForApp } from "./audioHostProgram.ts";
import { AudioSidecarService } from "./audioSidecarService.ts";
import { resolveSidecarTransportMode } from "./launchEndpoint.ts";
import { LOG_TAG } from "./logTag.ts";

/** With the host's own end, which takes up to six seconds, within the time that the studio gives to the whole step. */
const LAST_WORK_TIMEOUT_MS = 2000;

interface AudioSidecarSurroundings {
  app: Pick<DesktopApp, "isPackaged" | "path">;
  onEvent: (event: SidecarEventLine) => void;
}

let surroundings: AudioSidecarSurroundings | null = null;
let service: AudioSidecarService | null = null;
const lastWork = new Set<() => Promise<unknown>>();

export function setAudioSidecarSurroundings(around: AudioSidecarSurroundings): void {
  surroundings = around;
}

/** The main process's one way to the audio host, which starts when something is asked of it. */
export function getAudioSidecarService(): AudioSidecarService {
  if (service) return service;
  if (!surroundings) throw new Error("The audio engine isn't available: the studio is starting or ending.");
  const { app, onEvent } = surroundings;
  service = new AudioSidecarService({
    resolveBinaryPath: () => resolveAudioHostPathForApp(app),
    userDataPath: getUserDataDirectory(),
    transportMode: resolveSidecarTransportMode(app.isPackaged),
    onHostLifecycleEvent: emitStudioDiagnostic,
    onStderrChunk: appendStudioSidecarStderr,
  });
  service.host.setEventBroadcaster(onEvent);
  return service;
}

/** For what only concerns a host that is there. */
export const existingAudioSidecarService = (): AudioSidecarService | null => service;

/** For what still needs the running host when the studio ends, such as a take that nobody has stopped. */
export function beforeAudioHostEnds(work: () => Promise<unknown>): void {
  lastWork.add(work);
}

/** The host ends in any case, also when what had to be done before takes too long. */
export async function shutdownAudioSidecarService(): Promise<void> {
  const ending = service;
  if (!ending) return;
  const done = Promise.allSettled([...lastWork].map((work) => work()));
  const { promise: timeout, resolve } = Promise.withResolvers<"timeout">();
  const timer = setTimeout(resolve, LAST_WORK_TIMEOUT_MS, "timeout");
  if ((await Promise.race([done, timeout])) === "timeout") {
    console.warn(LOG_TAG, `ending the host although its last work wasn't done within ${LAST_WORK_TIMEOUT_MS} ms`);
  }
  clearTimeout(timer);
  service = null;
  await ending.shutdown();
}

/** With the studio. The page goes after it, and would have another host started for what it still wants to hear. */
export async function endAudioSidecarService(): Promise<void> {
  const ended = shutdownAudioSidecarService();
  surroundings = null;
  await ended;
}
