import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { getActiveMeter } from "@corvane/page/project/read";
import { sleep } from "@corvane/page/time";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import {
  audioClockNow,
  getEngineDiagnostics,
  secondsPerBar,
  secondsPerBeat,
  secondsPerFeltBeat,
  transportStore,
} from "@corvane/playback/host";
import {
  COUNT_IN_TONE_GROUP,
  getPlaybackBridge,
  METRONOME_TONE_GROUP,
  scheduleUtilityTone,
} from "@corvane/playback/player";
import type { Turn } from "../run/turn.ts";
import { advanceInLoop, type FeltBeat, feltBeatsFrom, type LoopSpan } from "./feltBeats.ts";
import { SongDelay } from "./songDelay.ts";

const ACCENT = { frequencyHz: 1046.5, durationSeconds: 0.07, gain: 0.18 };
const BEAT = { frequencyHz: 784, durationSeconds: 0.045, gain: 0.11 };

const TICK_MS = 25;
/** So long before it sounds, a click goes to the engine. */
const LEAD_SECONDS = 0.18;
const SETTLED_SECONDS = 0.3;
const START_POLL_MS = 50;
const LONGEST_START_MS = 3000;

/** Where the song was at a moment of the audio clock, and how it went on from there. */
interface Place {
  readonly anchorSeconds: number;
  readonly anchorBeats: number;
  readonly seconds: number;
  readonly beats: number;
  readonly tempo: number;
  readonly loop: LoopSpan | null;
}

/** The metronome, and the bar that is counted before a start. */
export class TransportClicks {
  readonly #player: () => MultiTrackPlayer | null;
  #ticker: ReturnType<typeof setInterval> | undefined;
  #place: Place | null = null;
  #countIn: PromiseWithResolvers<void> | null = null;

  constructor(player: () => MultiTrackPlayer | null) {
    this.#player = player;
  }

  get isCountInActive(): boolean {
    return this.#countIn !== null;
  }

  cancelAll(): void {
    this.cancelCountIn();
    this.stopMetronome();
  }

  cancelCountIn(): void {
    this.#countIn?.resolve();
    this.#countIn = null;
    getPlaybackBridge()?.stopUtilitySyntheticTones(COUNT_IN_TONE_GROUP);
  }

  stopMetronome(): void {
    clearInterval(this.#ticker);
    getPlaybackBridge()?.stopUtilitySyntheticTones(METRONOME_TONE_GROUP);
  }

  /** To be called whenever the song goes on otherwise than it did. Only then are the clicks exactly on its beats. */
  followSong(turn: Turn): void {
    this.#place = this.#findPlace();
    this.#click(turn, new SongDelay());
  }

  #click(turn: Turn, songDelay: SongDelay): void {
    this.stopMetronome();
    const place = this.#place;
    if (!place || !transportStore.getState().metronomeEnabled) return;
    const beats = feltBeatsFrom(place.beats, getActiveMeter(getWorkingAppView()), place.loop);
    const timeOf = ({ distanceBeats }: FeltBeat) => place.seconds + distanceBeats * secondsPerBeat(place.tempo);
    let next = beats.next();
    const tick = () => {
      if (!turn.isCurrent || !this.#player()?.isPlaying) {
        this.stopMetronome();
        return;
      }
      const now = audioClockNow();
      const diagnostics = getEngineDiagnostics();
      // Before, the engine may still tell of where it was.
      if (diagnostics && now > place.seconds + SETTLED_SECONDS) {
        const [expected, beatSeconds] = [beatsAt(place, now), secondsPerBeat(place.tempo)];
        const delay = songDelay.observe(diagnostics, expected, beatSeconds, place.loop);
        if (delay !== 0) {
          this.#place = { ...place, seconds: now, beats: beatsAt(place, now - delay) };
          this.#click(turn, songDelay);
          return;
        }
      }
      for (; !next.done && timeOf(next.value) <= now + LEAD_SECONDS; next = beats.next()) {
        const startTimeSeconds = timeOf(next.value);
        // A page that was kept waiting would let all it has missed sound at once.
        if (startTimeSeconds < now - 1e-6) continue;
        const voice = next.value.isDownbeat ? ACCENT : BEAT;
        void schedule({ ...voice, startTimeSeconds, scheduleGroupId: METRONOME_TONE_GROUP });
      }
    };
    this.#ticker = setInterval(tick, TICK_MS);
    tick();
  }

  /** The player says where the song began; since then, its loop may have changed several times. */
  #findPlace(): Place | null {
    const transport = this.#player()?.transport;
    const anchor = transport?.getPlaybackAudioAnchor();
    if (!transport || !anchor) return null;
    const { audioTimeSeconds: anchorSeconds, positionBeats: anchorBeats } = anchor;
    const { tempo, loop: playerLoop } = transport;
    const loop = playerLoop.isEnabled ? { start: playerLoop.startBeats, end: playerLoop.endBeats } : null;
    const known = this.#place;
    const isKnown = known?.anchorSeconds === anchorSeconds && known.anchorBeats === anchorBeats;
    const start = { anchorSeconds, anchorBeats, seconds: anchorSeconds, beats: anchorBeats, tempo, loop };
    const before = isKnown ? known : start;
    const seconds = Math.max(audioClockNow(), before.seconds);
    return { ...start, seconds, beats: beatsAt(before, seconds) };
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

const beatsAt = ({ seconds, beats, tempo, loop }: Place, atSeconds: number): number =>
  advanceInLoop(beats, (atSeconds - seconds) / secondsPerBeat(tempo), loop);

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
