// The levels of all meters. They are read once a frame, however many meters are shown.
import { createEventChannel } from "@corvane/page/store";
import { startFrameStep } from "@corvane/page/ui";
import {
  engineTrackIdOf,
  finiteOrSilent,
  type MixerOutputLevels,
  readMixerOutputLevels,
} from "../../effects/readings/engineReadings.ts";

const PEAK_HOLD_MS = 1500;
const CLIP_LEVEL = 1;
/** By then, every held peak has run out and every meter has sunk. */
const SETTLE_MS = 2 * PEAK_HOLD_MS;
/** The engine reports its levels this often. */
const REPORT_MS = 66;

export interface MeterReading {
  readonly peak: number;
  readonly rms: number;
  readonly peakHold: number;
  /** Stays until it is reset. */
  readonly clipped: boolean;
}

/** Written to in every frame: new ones for a hundred tracks would leave the browser much to clear away. */
type HeldReading = { -readonly [Member in keyof MeterReading]: MeterReading[Member] } & { holdUntilMs: number };

export const SILENT_READING: MeterReading = Object.freeze({ peak: 0, rms: 0, peakHold: 0, clipped: false });
const startReading = (): HeldReading => ({ ...SILENT_READING, holdUntilMs: 0 });

const tick = createEventChannel("trackOutputMeterTick");
let meterCount = 0;
let stopWatching: (() => void) | null = null;
/** By the engine's track. */
let tracks = new Map<number, HeldReading>();
/** Whose tracks these are. Most frames bring no new report. */
let reported: MixerOutputLevels["tracks"] = [];
let master = startReading();

/** Calls the listener whenever there may be something to paint. Answers how to end that. */
export function subscribeMeterTick(listener: () => void): () => void {
  const removeListener = tick.on(listener);
  meterCount += 1;
  watchFrames();
  let isSubscribed = true;
  return () => {
    if (!isSubscribed) return;
    isSubscribed = false;
    removeListener();
    meterCount -= 1;
    if (meterCount > 0) return;
    stopWatching?.();
    stopWatching = null;
    tracks = new Map();
    reported = [];
    master = startReading();
  };
}

function watchFrames(): void {
  stopWatching?.();
  let heardAt = performance.now();
  stopWatching = startFrameStep((now) => {
    const levels = readMixerOutputLevels();
    updateMeterReadings(levels, now);
    tick.emit();
    if (!isSilent(levels)) heardAt = now;
    else if (now - heardAt > SETTLE_MS) waitForSound();
  });
}

/** Nothing moves, so nothing runs but a look at the engine's next report. */
function waitForSound(): void {
  stopWatching?.();
  const timer = setInterval(() => {
    if (!isSilent(readMixerOutputLevels())) watchFrames();
  }, REPORT_MS);
  stopWatching = () => clearInterval(timer);
}

const isSilent = ({ tracks: levels, peakOutput }: MixerOutputLevels): boolean =>
  !(peakOutput > 0) && levels.every(({ peak }) => !(peak > 0));

export function updateMeterReadings({ tracks: levels, peakOutput, rmsOutput }: MixerOutputLevels, now: number): void {
  if (levels !== reported) {
    const previous = tracks;
    tracks = new Map(levels.map(({ trackId }) => [trackId, previous.get(trackId) ?? startReading()]));
    reported = levels;
  }
  for (const { trackId, peak, rms } of levels) advance(tracks.get(trackId)!, peak, rms, now);
  advance(master, peakOutput, rmsOutput, now);
}

function advance(reading: HeldReading, peak: number, rms: number, now: number): void {
  reading.peak = finiteOrSilent(peak);
  reading.rms = finiteOrSilent(rms);
  advancePeakHold(reading, Math.max(0, reading.peak), now);
}

function advancePeakHold(hold: HeldReading, peak: number, now: number): void {
  hold.clipped ||= peak >= CLIP_LEVEL;
  if (peak < hold.peakHold && now < hold.holdUntilMs) return;
  hold.peakHold = peak;
  hold.holdUntilMs = now + PEAK_HOLD_MS;
}

/** Nothing for a track that the engine doesn't play. */
export function readTrackMeter(trackId: string): MeterReading | undefined {
  const engineTrackId = engineTrackIdOf(trackId);
  return engineTrackId === undefined ? undefined : tracks.get(engineTrackId);
}

export const readMasterMeter = (): MeterReading => master;

export function resetTrackClip(trackId: string): void {
  const engineTrackId = engineTrackIdOf(trackId);
  const reading = engineTrackId === undefined ? undefined : tracks.get(engineTrackId);
  if (reading) reading.clipped = false;
}

export function resetMasterClip(): void {
  master.clipped = false;
}
