/*
 * Gets the engine wired for the open project ahead of the first Play, one preload at a time. A
 * counter names the newest request: a later request or a takeover raises it, and an older preload
 * then no longer counts as current. Each preload waits for the one before it and for a pending
 * project switch, then prepares the session.
 */
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { listProjectTrackIds, selectNotesByTrack } from "@corvane/page/project/read";
import type { MultiTrackPlayer } from "../bridge/index.ts";
import { type PlaybackReadiness, transportStore } from "../host/index.ts";
import { preparePlaybackSession } from "./preparePlaybackSession.ts";
import { waitForProjectSwitchReset } from "./projectSwitch.ts";
import { isSidecarAudioEngineUnavailableError } from "./startEngine.ts";

interface IdlePreloadRequest {
  readonly player: MultiTrackPlayer;
  readonly projectId: string;
}

let latest = 0;
let inFlight: Promise<void> | null = null;

/** Prepares the open project before anybody presses Play. Never fails: the transport's readiness tells how it went. */
export async function productPlaybackIdlePreload(request: IdlePreloadRequest): Promise<void> {
  if (!request.projectId) return;
  latest += 1;
  const own = latest;
  // Current means both: no later request has been made, and the page still shows the same project.
  const preload = preloadAfter(inFlight, request, () => own === latest && getAppView().projectId === request.projectId);
  inFlight = preload;
  await preload;
  if (inFlight === preload) inFlight = null;
}

export const getIdlePreloadInFlight = (): Promise<void> | null => inFlight;

/** Cancels the preload under way, which gives up at its next step. Answers its end, to wait for. */
export function takeIdlePreloadInFlight(): Promise<void> | null {
  const preload = inFlight;
  latest += 1;
  // The next preload won't wait for this one, so whoever takes it has to.
  inFlight = null;
  return preload;
}

async function preloadAfter(
  previous: Promise<void> | null,
  { player, projectId }: IdlePreloadRequest,
  isCurrent: () => boolean,
): Promise<void> {
  // Read before the first wait, so it's the readiness at the time of the request.
  const { playbackReadiness, setPlaybackReadiness } = transportStore.getState();
  const settle = (readiness: PlaybackReadiness) => isCurrent() && setPlaybackReadiness(readiness);
  await previous;
  if (!isCurrent() || !(await waitForProjectSwitchReset(projectId)) || !isCurrent()) return;
  // A project that is ready already stays so on show while it's prepared again.
  if (playbackReadiness !== "ready") setPlaybackReadiness("warming");
  try {
    const store = getWorkingAppView();
    const ensureTrackIds = listProjectTrackIds(store);
    const isReady = await preparePlaybackSession({
      player,
      store,
      ensureTrackIds,
      notesByTrack: selectNotesByTrack(store),
    });
    settle(isReady ? "ready" : "error");
  } catch (error) {
    if (isCurrent() && !isSidecarAudioEngineUnavailableError(error)) {
      pageLogger.warn("[productPlaybackIdlePreload] Project preload failed (native):", error);
    }
    settle("error");
  }
}
