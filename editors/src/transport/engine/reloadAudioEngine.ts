import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import {
  getIdlePreloadInFlight,
  hardResetPlaybackEngine,
  productPlaybackIdlePreload,
  takeIdlePreloadInFlight,
} from "@corvane/playback/player";
import { stopRecordingAndWait } from "../../recording/recordingCommands.ts";
import { recordingStore } from "../../recording/recordingSlice.ts";
import { disposeTransportRuntimeThen } from "../commands/sharedTransport.ts";
import { engineLife } from "./followValues.ts";

const FAILED = {
  tone: "error",
  title: "Audio engine reload failed",
  detail: "Corvane could not rebuild the audio engine. Try again, or reload the app if the error continues.",
} as const;

/** An engine that hangs may never give a take's sound. That is kept, and comes back when the project is opened again. */
const MAX_SAVE_MS = 10_000;

let running: Promise<boolean> | null = null;

/** Replaces the engine by a new one, and answers whether that can play. Whoever asks meanwhile gets the same answer. */
export function reloadAudioEngine(player: MultiTrackPlayer): Promise<boolean> {
  running ??= reload(player).finally(() => {
    running = null;
  });
  return running;
}

async function reload(player: MultiTrackPlayer): Promise<boolean> {
  // Now, and not after the reset: by then another one may be open, whose opening waits for this.
  const { projectId } = getAppView();
  if (!projectId) return false;
  const isOpen = () => getAppView().projectId === projectId && !engineLife.getState().isSwitching;
  const { setAudioEngineHealth, setPlaybackReadiness } = transportStore.getState();
  // The engine that goes has the sound of a take, also while that is being saved, and the song that it is measured by.
  const { recordingStatus } = recordingStore.getState();
  if (recordingStatus === "recording" || recordingStatus === "committing") await stopRecordingAndWait(MAX_SAVE_MS);
  takeIdlePreloadInFlight();
  try {
    const isReady = await disposeTransportRuntimeThen(async () => {
      await hardResetPlaybackEngine();
      if (!isOpen()) return false;
      setAudioEngineHealth(null);
      setPlaybackReadiness("warming");
      await productPlaybackIdlePreload({ player, projectId });
      // A project that has just been opened may have its own begun meanwhile, and only the last one tells how it went.
      for (let latest = getIdlePreloadInFlight(); latest; latest = getIdlePreloadInFlight()) await latest;
      return transportStore.getState().playbackReadiness === "ready" && player.recoverAudioEngine();
    });
    if (isReady) {
      engineLife.setState(({ engineNumber }) => ({ engineNumber: engineNumber + 1 }));
      return true;
    }
  } catch (error) {
    pageLogger.error("[initPlaybackEngine] Audio engine reload failed:", error);
  }
  if (isOpen()) {
    setPlaybackReadiness("error");
    setAudioEngineHealth(FAILED);
  }
  return false;
}
