import { FILTER_Q_MAX, FILTER_Q_MIN, type FilterMode } from "@corvane/sound-catalog";
import { displayFrequencyFromPosition } from "./controlScale.ts";

interface FilterShape {
  readonly cutoffHz: number;
  readonly q: number;
  readonly mode: FilterMode;
  /** 24 dB an octave in place of 12. */
  readonly isSteep?: boolean;
  /** The engine's, which bends the curve near its upper end. */
  readonly sampleRate: number;
}

const FLOOR = 0.0001;
/** Two filters in a row are as flat as one of 1/√2 when their qualities are these. */
const BUTTERWORTH_FIRST_Q = 0.541196100146196;
const BUTTERWORTH_SECOND_Q = 1.306562965606237;

/** How much louder or softer a filter makes a frequency. */
export function filterResponseDb(frequencyHz: number, filter: FilterShape): number {
  const { cutoffHz, mode, isSteep = false, sampleRate } = filter;
  const frequency = Math.min(0.4999 * sampleRate, Math.max(0, frequencyHz));
  const cutoff = Math.min(0.45 * sampleRate, Math.max(20, cutoffHz));
  const ratio = Math.tan((Math.PI * frequency) / sampleRate) / Math.tan((Math.PI * cutoff) / sampleRate);
  const q = Number.isFinite(filter.q) ? Math.min(FILTER_Q_MAX, Math.max(FILTER_Q_MIN, filter.q)) : FILTER_Q_MIN;
  const magnitude = isSteep
    ? sectionMagnitude(ratio, BUTTERWORTH_FIRST_Q, mode) *
      sectionMagnitude(ratio, (BUTTERWORTH_SECOND_Q * q) / Math.SQRT1_2, mode)
    : sectionMagnitude(ratio, q, mode);
  return 20 * Math.log10(Math.max(FLOOR, magnitude));
}

function sectionMagnitude(ratio: number, q: number, mode: FilterMode): number {
  const square = ratio ** 2;
  const loss = Math.hypot(1 - square, ratio / q) || 1e-12;
  switch (mode) {
    case "highpass":
      return square / loss;
    case "bandpass":
      return ratio / q / loss;
    case "notch":
      return Math.abs(1 - square) / loss;
    default:
      return 1 / loss;
  }
}

/** The curve is drawn in a box of this size, and stretched to its place. */
export const FILTER_RESPONSE_VIEW = { width: 1000, height: 220 } as const;
const LOWEST_DB = -48;
const HIGHEST_DB = 30;

/** The points of an SVG polyline, "x,y" each. */
export function filterResponseCurvePoints(filter: FilterShape): string[] {
  const { width, height } = FILTER_RESPONSE_VIEW;
  return Array.from({ length: 161 }, (_, index) => {
    const x = index / 160;
    const db = filterResponseDb(displayFrequencyFromPosition(x), filter);
    const level = (Math.min(HIGHEST_DB, Math.max(LOWEST_DB, db)) - LOWEST_DB) / (HIGHEST_DB - LOWEST_DB);
    return `${(x * width).toFixed(1)},${(height * (1 - level)).toFixed(1)}`;
  });
}
