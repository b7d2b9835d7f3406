import { getAppView } from "@corvane/page/appState";
import type { PlatformAdapter } from "@corvane/page/session";
import { engineRestartNotice, type MultiTrackPlayer, subscribeEngineRestartEvents } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import {
  countPlayAndStopOrders,
  getTransportCommandSnapshot,
  isTransportStarting,
  runTransportCommand,
} from "../commands/sharedTransport.ts";
import { tellEngineStopped, tellWhyNothingPlays } from "../controls/tellWhyNothingPlays.ts";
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
  notify: PlatformAdapter["notify"],
): HostRestarts {
  let brokenOff: BrokenOffSong | null = null;
  let isMissed = false;
  let latestRestart = 0;
  let latestExit = 0;
  let recovery: Promise<void> = Promise.resolve();

  const isStillWanted = (song: BrokenOffSong) =>
    song.projectId === getAppView().projectId && song.orders === countPlayAndStopOrders();

  /** A host that ends again meanwhile needs another recovery, which the song then waits for. */
  function recover(): void {
    latestRestart += 1;
    const [own, exit] = [latestRestart, latestExit];
    const hasEndedAgain = () => own !== latestRestart || exit !== latestExit;
    recovery = recovery.then(async () => {
      if (own !== latestRestart) return;
      // The recovery ends it with everything else that waits for the engine.
      if (isTransportStarting()) brokenOff = { projectId: getAppView().projectId, orders: countPlayAndStopOrders() };
      const hasRecovered = await recoverAudioEngine();
      if (hasEndedAgain()) return;
      const song = brokenOff;
      brokenOff = null;
      if (!song || isRecording() || !isStillWanted(song)) return;
      if (!hasRecovered) {
        tellEngineStopped(notify);
        return;
      }
      const play = runTransportCommand({
        action: "play",
        ...(song.beats !== undefined && { resumeAtBeats: song.beats }),
      });
      const orders = countPlayAndStopOrders();
      const result = await play;
      if (hasEndedAgain()) brokenOff ??= { ...song, orders };
      else tellWhyNothingPlays(result, notify);
    });
  }

  const unfollow = subscribeEngineRestartEvents({
    onExited(exit) {
      latestExit += 1;
      transportStore.getState().setAudioEngineHealth(engineRestartNotice(exit));
      const { audition, countInActive } = getTransportCommandSnapshot();
      if (isRecording()) return;
      if (player.isPlaying && !audition && !countInActive) {
        const beats = player.transport.getCurrentTimeBeats();
        brokenOff = { projectId: getAppView().projectId, beats, orders: countPlayAndStopOrders() };
      }
      // It won't come back by itself, and whoever listens doesn't look at the engine's state in the corner.
      const isSongLost = isTransportStarting() || (brokenOff !== null && isStillWanted(brokenOff));
      if (!exit.recoverable && isSongLost) tellEngineStopped(notify);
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
