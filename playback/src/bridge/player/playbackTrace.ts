/*
 * Puts the player and a function that takes its snapshot on the global object, but only if a
 * global flag or a stored setting asks for it at the moment the player is exposed.
 */
import { pageLogger } from "@corvane/page/log";
import type { MultiTrackPlayer } from "./multiTrackPlayer.ts";
import { getDebugTraceSnapshot } from "./playerDiagnostics.ts";

const STORAGE_KEY = "ravo:playback-trace";

const slots = globalThis as {
  __RAVO_PLAYBACK_TRACE__?: unknown;
  __RAVO_PLAYBACK_PLAYER__?: MultiTrackPlayer;
  __RAVO_GET_PLAYBACK_TRACE__?: () => unknown;
};

/** For whoever looks for a fault with the browser's console. */
export function exposePlaybackTrace(player: MultiTrackPlayer): void {
  if (!isPlaybackTraced()) return;
  slots.__RAVO_PLAYBACK_PLAYER__ = player;
  // The snapshot is taken anew at each call, so it shows the player as it is then.
  slots.__RAVO_GET_PLAYBACK_TRACE__ = () => getDebugTraceSnapshot(player);
}

function isPlaybackTraced(): boolean {
  if (slots.__RAVO_PLAYBACK_TRACE__ === true) return true;
  try {
    return /^(1|true|yes|on)$/i.test(globalThis.localStorage?.getItem(STORAGE_KEY) ?? "");
  } catch (error) {
    pageLogger.debug("[MultiTrackPlayer] The storage can't be read", error);
    return false;
  }
}
