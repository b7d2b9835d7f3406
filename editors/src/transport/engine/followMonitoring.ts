/*
 * Warms up the input tracks while monitoring is on and the player stands still. Two ways lead
 * there: a followed change of project, monitor switch or tracks runs projectMonitorPrewarm, which
 * syncs the tracks first and then prewarms them; a page that is seen, focused or online again goes
 * straight to prewarmTracks. Both ask before each track whether the run is still wanted, since
 * project, switch and player can change during an await.
 */
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { resolveInputTrackIds } from "@corvane/page/project/read";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import {
  getIdlePreloadInFlight,
  markMonitorPathCold,
  prewarmNativeMonitorTrack,
  syncMonitorTrack,
  waitForProjectSwitchReset,
} from "@corvane/playback/player";
import { engineLife, followValues } from "./followValues.ts";

/** Keeps the tracks that hands play ready for the first note. */
export function followMonitoring(player: MultiTrackPlayer): () => void {
  const unfollow = followValues(
    () => {
      const { bootstrapStatus, projectId } = getAppView();
      const isReady = bootstrapStatus === "ready" && !engineLife.getState().isSwitching;
      return [isReady, projectId, transportStore.getState().monitorEnabled, inputTracksSignature()];
    },
    ([isReady, projectId, isMonitoring, signature]) => {
      if (!isReady || !projectId || !isMonitoring || !signature || player.isPlaying) return;
      // followValues calls the returned operation before the next run and at the end. The flag
      // can't break off a call under way; the old run stops when it next asks.
      let isWanted = true;
      projectMonitorPrewarm({ player, projectId, isCurrent: () => isWanted }).catch((error) =>
        pageLogger.error("[initPlaybackEngine] Failed to prewarm monitor tracks:", error),
      );
      return () => {
        isWanted = false;
      };
    },
  );

  let isWaking = false;
  const wake = () => {
    const { projectId } = getAppView();
    if (document.visibilityState === "hidden" || !canPrewarmMonitor(player, projectId)) return;
    // The engine may have gone while the page, or the whole computer, slept.
    markMonitorPathCold();
    // Focus and visibility often come back together, and one run at a time is enough. The path is
    // marked cold before this, also while a run is under way.
    if (isWaking) return;
    isWaking = true;
    prewarmTracks(player, () => getAppView().projectId === projectId)
      .catch((error) => pageLogger.error("[initPlaybackEngine] Failed to wake active monitor track:", error))
      .finally(() => {
        isWaking = false;
      });
  };
  const listening = new AbortController();
  const { signal } = listening;
  document.addEventListener("visibilitychange", wake, { signal });
  for (const event of ["focus", "online"]) window.addEventListener(event, wake, { signal });
  return () => {
    unfollow();
    listening.abort();
  };
}

interface MonitorPrewarm {
  readonly player: MultiTrackPlayer;
  readonly projectId: string;
  readonly isCurrent: () => boolean;
}

export async function projectMonitorPrewarm({ player, projectId, isCurrent }: MonitorPrewarm): Promise<void> {
  const isWanted = () => isCurrent() && canPrewarmMonitor(player, projectId);
  if (!(await waitForProjectSwitchReset(projectId)) || !isCurrent()) return;
  await getIdlePreloadInFlight();
  if (!isWanted()) return;
  // First what each is to sound like, which is soon done; then the engine's part.
  for (const trackId of resolveInputTrackIds(getAppView())) {
    if (!isWanted()) return;
    // The list was read before the loop, and a track can cease to be an input while an earlier one
    // is synced.
    if (isInputTrack(trackId)) await syncMonitorTrack(player, trackId, getWorkingAppView());
  }
  // In a long song, reading all notes would hold up the picture of the edit that has brought another track here.
  await pictureDrawn();
  await prewarmTracks(player, isWanted);
}

/** A window that is hidden draws none. */
function pictureDrawn(): Promise<void> {
  if (document.visibilityState === "hidden") return Promise.resolve();
  // The frame callback runs before the browser paints. The timeout set in it starts a later task,
  // which lets that paint go first.
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

async function prewarmTracks(player: MultiTrackPlayer, isWanted: () => boolean): Promise<void> {
  for (const trackId of resolveInputTrackIds(getAppView())) {
    if (!isWanted() || !canPrewarmMonitor(player, getAppView().projectId)) return;
    await prewarmNativeMonitorTrack({ player, trackId, store: getWorkingAppView() });
  }
}

function canPrewarmMonitor(player: MultiTrackPlayer, projectId: string): boolean {
  const { projectId: openId, bootstrapStatus } = getAppView();
  const isOpen = projectId !== "" && openId === projectId && bootstrapStatus === "ready";
  return isOpen && transportStore.getState().monitorEnabled && !player.isPlaying;
}

const isInputTrack = (trackId: string): boolean => resolveInputTrackIds(getAppView()).includes(trackId);

/** Which tracks a hand plays, and with which instruments. */
function inputTracksSignature(): string {
  const view = getAppView();
  // One string, because followValues compares with Object.is and reads again after each run: a new
  // array here would differ every time and keep its loop going. Two tracks give two parts with ||
  // between them; none gives an empty string, at which the effect above does nothing.
  return resolveInputTrackIds(view)
    .map((trackId) => {
      const { presetId, instrumentId, deviceKind } = view.entities.tracks.get(trackId)!;
      return [trackId, presetId, instrumentId, deviceKind].join("\0");
    })
    .join("||");
}
