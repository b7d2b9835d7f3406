import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { getActiveMeter } from "@corvane/page/project/read";
import { sleep } from "@corvane/page/time";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import {
  audioClockNow,
  getEngineDiagnostics,
  secondsPerBar,
  secondsPerFeltBeat,
  transportStore,
} from "@corvane/playback/host";
import { COUNT_IN_TONE_GROUP, getPlaybackBridge, scheduleUtilityTone } from "@corvane/playback/player";
import type { Turn } from "../run/turn.ts";

const ACCENT = { frequencyHz: 1046.5, durationSeconds: 0.07, gain: 0.18 };
const BEAT = { frequencyHz: 784, durationSeconds: 0.045, gain: 0.11 };

/** So long before it sounds, a click of the count-in goes to the engine. */
const LEAD_SECONDS = 0.18;
const START_POLL_MS = 50;
const LONGEST_START_MS = 3000;

/** The metronome, and the bar that is counted before a start. */
export class TransportClicks {
  readonly #player: () => MultiTrackPlayer | null;
  #countIn: PromiseWithResolvers<void> | null = null;

  constructor(player: () => MultiTrackPlayer | null) {
    this.#player = player;
  }

  get isCountInActive(): boolean {
    return this.#countIn !== null;
  }

  cancelCountIn(): void {
    this.#countIn?.resolve();
    this.#countIn = null;
    getPlaybackBridge()?.stopUtilitySyntheticTones(COUNT_IN_TONE_GROUP);
  }

  /**
   * To be called before a song starts, and when the metronome or the meter is changed while it plays. From then on, the
   * engine clicks wherever the song is.
   */
  setMetronome(): void {
    const { feltBeatsPerBar, absoluteUnitPerFeltBeat } = getActiveMeter(getWorkingAppView());
    const clicks = transportStore.getState().metronomeEnabled
      ? { feltBeatsPerBar, absoluteUnitPerFeltBeat, accent: ACCENT, beat: BEAT }
      : null;
    getPlaybackBridge()?.sendCommands([{ type: "set_metronome", clicks }]);
  }

  /**
   * Counts a bar, and lets the song begin with the next one: the engine gets its start while the bar is still counted.
   * Ends with false when the count-in was cancelled, also then.
   */
  async countIn(turn: Turn, begin: (startSeconds: number) => Promise<void>): Promise<boolean> {
    const { countInEnabled, tempo } = transportStore.getState();
    if (!countInEnabled) {
      await begin(audioClockNow());
      return true;
    }
    this.cancelCountIn();
    const ended = Promise.withResolvers<void>();
    this.#countIn = ended;
    const isGoingOn = () => this.#countIn === ended && turn.isCurrent;
    const { feltBeatsPerBar, absoluteUnitPerFeltBeat } = getActiveMeter(getWorkingAppView());
    const firstClick = audioClockNow() + LEAD_SECONDS;
    const start = firstClick + secondsPerBar(tempo, feltBeatsPerBar, absoluteUnitPerFeltBeat);
    try {
      const clicks = Array.from({ length: feltBeatsPerBar }, (_, index) => {
        const startTimeSeconds = firstClick + index * secondsPerFeltBeat(tempo, absoluteUnitPerFeltBeat);
        return schedule({ ...(index === 0 ? ACCENT : BEAT), startTimeSeconds, scheduleGroupId: COUNT_IN_TONE_GROUP });
      });
      await Promise.race([Promise.all(clicks), ended.promise]);
      if (!isGoingOn()) return false;
      await begin(start);
      await Promise.race([sleep((start - audioClockNow()) * 1000), ended.promise]);
      await waitForEngine(isGoingOn);
      return isGoingOn();
    } finally {
      if (this.#countIn === ended) {
        if (turn.isCurrent && this.#player()?.isPlaying) this.#countIn = null;
        else this.cancelCountIn();
      }
    }
  }
}

async function waitForEngine(isGoingOn: () => boolean): Promise<void> {
  const end = performance.now() + LONGEST_START_MS;
  while (isGoingOn() && !getEngineDiagnostics()?.playing && performance.now() < end) await sleep(START_POLL_MS);
}

async function schedule(click: Parameters<typeof scheduleUtilityTone>[0]): Promise<void> {
  try {
    await scheduleUtilityTone(click);
  } catch (error) {
    pageLogger.debug("[TransportClicks] A click could not be scheduled", error);
  }
}
