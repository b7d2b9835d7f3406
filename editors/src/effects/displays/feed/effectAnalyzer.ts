import { SPECTRUM_BIN_COUNT, SPECTRUM_FLOOR_DB } from "./effectSpectrum.ts";

/** What a display knows of the sound that goes through its effect. */
export interface EffectAnalyzerState {
  readonly live: boolean;
  /** Smoothed: quick to rise, slow to fall. */
  readonly binsDb: readonly number[];
  readonly peakDb: number;
  /** Of the last frame, before smoothing. */
  readonly rawPeakDb: number;
  /** The next rise may count as an onset. */
  readonly onsetArmed: boolean;
  /** The softest peak since it was armed, or the loudest since the last onset. */
  readonly onsetRefDb: number;
  /** Rises by one with every onset. */
  readonly onsetId: number;
}

const RISE = 0.92;
const FALL = 0.18;
const STILL_DB = 0.01;
const LIVE_DB = -45;
const STAY_LIVE_DB = SPECTRUM_FLOOR_DB + 1;
const ONSET_RISE_DB = 3;
const REARM_FALL_DB = 1;

const SILENCE: readonly number[] = Array(SPECTRUM_BIN_COUNT).fill(SPECTRUM_FLOOR_DB);

/** Always this very record, so that a display that is reset twice is drawn once. */
export const INITIAL_ANALYZER_STATE: EffectAnalyzerState = Object.freeze({
  live: false,
  binsDb: SILENCE,
  peakDb: SPECTRUM_FLOOR_DB,
  rawPeakDb: SPECTRUM_FLOOR_DB,
  onsetArmed: true,
  onsetRefDb: SPECTRUM_FLOOR_DB,
  onsetId: 0,
});

/** The state after one more frame; null when the engine tells none. The same record when nothing visible has changed. */
export function advanceEffectAnalyzer(
  previous: EffectAnalyzerState,
  frame: readonly number[] | null,
): EffectAnalyzerState {
  const binsDb = smooth(previous.binsDb, frame ?? SILENCE);
  const peakDb = binsDb === previous.binsDb ? previous.peakDb : peakOf(binsDb);
  const rawPeakDb = frame ? peakOf(frame) : previous.rawPeakDb;
  const live = peakDb > (previous.live ? STAY_LIVE_DB : LIVE_DB);
  const next = { live, binsDb, peakDb, rawPeakDb, ...detectOnset(previous, rawPeakDb, live && !previous.live) };
  const isSame = (Object.keys(next) as (keyof EffectAnalyzerState)[]).every((key) => next[key] === previous[key]);
  return isSame ? previous : next;
}

function smooth(previous: readonly number[], frame: readonly number[]): readonly number[] {
  let hasMoved = false;
  const bins = SILENCE.map((silence, index) => {
    const target = frame[index] ?? silence;
    const from = previous[index] ?? target;
    const step = (target - from) * (target > from ? RISE : FALL);
    hasMoved ||= Math.abs(step) > STILL_DB;
    return from + step;
  });
  return hasMoved ? bins : previous;
}

const peakOf = (bins: readonly number[]): number =>
  bins.reduce((peak, db) => (Number.isFinite(db) && db > peak ? db : peak), SPECTRUM_FLOOR_DB);

function detectOnset(
  { onsetArmed, onsetRefDb, onsetId }: EffectAnalyzerState,
  peakDb: number,
  hasBecomeLive: boolean,
): Pick<EffectAnalyzerState, "onsetArmed" | "onsetRefDb" | "onsetId"> {
  if (peakDb > LIVE_DB && (hasBecomeLive || (onsetArmed && peakDb >= onsetRefDb + ONSET_RISE_DB))) {
    return { onsetArmed: false, onsetRefDb: peakDb, onsetId: onsetId + 1 };
  }
  if (onsetArmed) return { onsetArmed, onsetRefDb: Math.min(onsetRefDb, peakDb), onsetId };
  const loudest = Math.max(onsetRefDb, peakDb);
  const hasFallen = peakDb <= loudest - REARM_FALL_DB;
  return { onsetArmed: hasFallen, onsetRefDb: hasFallen ? peakDb : loudest, onsetId };
}
