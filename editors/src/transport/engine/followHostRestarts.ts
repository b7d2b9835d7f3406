import { getAppView } from "@corvane/page/appState";
import { engineRestartNotice, type MultiTrackPlayer, subscribeEngineRestartEvents } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import {
  countPlayAndStopOrders,
  getTransportCommandSnapshot,
  isTransportStarting,
  runTransportCommand,
} from "../commands/sharedTransport.ts";
import { engineLife } from "./followValues.ts";

interface BrokenOffSong {
  readonly projectId: string;
  /** None for one that was still to start. */
  readonly beats?: number;
  readonly orders: number;
}

interface HostRestarts {
  /** For a host that restarted while it couldn't be seen to. */
  recoverMissed(): void;
  unfollow(): void;
}

/** After the audio host has started anew, the song goes on where it broke off, unless the user wants something else. */
export function followHostRestarts(
  player: MultiTrackPlayer,
  recoverAudioEngine: () => Promise<boolean>,
  isRecording: () => boolean,
): HostRestarts {
  let brokenOff: BrokenOffSong | null = null;
  let isMissed = false;
  let latestRestart = 0;
  let recovery: Promise<void> = Promise.resolve();

  /** A host that ends again meanwhile needs another recovery, which the song then waits for. */
  function recover(): void {
    latestRestart += 1;
    const own = latestRestart;
    recovery = recovery.then(async () => {
      if (own !== latestRestart) return;
      // The recovery ends it with everything else that waits for the engine.
      if (isTransportStarting()) brokenOff = { projectId: getAppView().projectId, orders: countPlayAndStopOrders() };
      const hasRecovered = await recoverAudioEngine();
      if (own !== latestRestart) return;
      const song = brokenOff;
      brokenOff = null;
      if (!hasRecovered || !song || isRecording()) return;
      if (song.projectId !== getAppView().projectId || song.orders !== countPlayAndStopOrders()) return;
      await runTransportCommand({ action: "play", ...(song.beats !== undefined && { resumeAtBeats: song.beats }) });
    });
  }

  const unfollow = subscribeEngineRestartEvents({
    onExited(exit) {
      transportStore.getState().setAudioEngineHealth(engineRestartNotice(exit));
      const { audition, countInActive } = getTransportCommandSnapshot();
      if (!player.isPlaying || audition || countInActive || isRecording()) return;
      const beats = player.transport.getCurrentTimeBeats();
      brokenOff = { projectId: getAppView().projectId, beats, orders: countPlayAndStopOrders() };
    },
    onRestarted() {
      transportStore.getState().setAudioEngineHealth(null);
      if (engineLife.getState().isSwitching) isMissed = true;
      else recover();
    },
  });
  return {
    recoverMissed() {
      if (isMissed) recover();
      isMissed = false;
    },
    unfollow,
  };
}
