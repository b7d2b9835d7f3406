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
/** A busy engine gets them earlier by so many times what a command takes: a click that comes too late isn't heard. */
const WAYS_KEPT = 4;
const LONGEST_WAIT_SECONDS = 2;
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
    try {
      const way = await Promise.race([measureWay(), ended.promise]);
      if (way === undefined || !isGoingOn()) return false;
      const firstClick = audioClockNow() + LEAD_SECONDS + Math.min(LONGEST_WAIT_SECONDS, WAYS_KEPT * way);
      const start = firstClick + secondsPerBar(tempo, feltBeatsPerBar, absoluteUnitPerFeltBeat);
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

/** How many seconds a command takes now. */
async function measureWay(): Promise<number> {
  const sent = audioClockNow();
  const nothing = { type: "clear_scheduled_commands", scheduleGroupId: COUNT_IN_TONE_GROUP } as const;
  await getPlaybackBridge()?.sendCommandsAndAwait([nothing], "count-in");
  return audioClockNow() - sent;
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
