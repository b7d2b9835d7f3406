import { FILTER_Q_MAX, FILTER_Q_MIN } from "@corvane/sound-catalog";
import { clamp01 } from "../clamp01.ts";

/** Where a value stands on its control, from 0 to 1, and back. */
export interface ControlScale {
  toPosition(value: number): number;
  fromPosition(position: number): number;
}

export function resolveControlScale(
  scale: ControlScale | "linear" | "log" | undefined,
  min: number,
  max: number,
): ControlScale {
  if (typeof scale === "object") return scale;
  if (scale === "log" && min > 0 && max > min) {
    const span = Math.log(max / min);
    return {
      toPosition: (value) => clamp01(Math.log(Math.max(min, value) / min) / span),
      fromPosition: (position) => min * Math.exp(position * span),
    };
  }
  return {
    toPosition: (value) => (max > min ? clamp01((value - min) / (max - min)) : 0),
    fromPosition: (position) => min + position * (max - min),
  };
}

export const FILTER_CUTOFF_MIN_HZ = 20;
export const FILTER_CUTOFF_MAX_HZ = 18_000;
const CUTOFF_RATIO = FILTER_CUTOFF_MAX_HZ / FILTER_CUTOFF_MIN_HZ;

/** The cutoff as automation and the arrow keys count it: its own range, from end to end. */
export const cutoffFromPosition = (position: number): number =>
  FILTER_CUTOFF_MIN_HZ * CUTOFF_RATIO ** clamp01(position);
export const cutoffToPosition = (hz: number): number =>
  clamp01(Math.log(hz / FILTER_CUTOFF_MIN_HZ) / Math.log(CUTOFF_RATIO));

/** The frequencies of a display: the three decades from 20 Hz to 20 kHz, a little more than a cutoff can reach. */
export const displayFrequencyFromPosition = (position: number): number => 20 * 1000 ** clamp01(position);
export const displayFrequencyToPosition = (hz: number): number => Math.log(Math.max(20, hz) / 20) / Math.log(1000);

export const DISPLAY_FREQUENCY_GRID = [
  { hz: 20, label: "20" },
  { hz: 100, label: "100" },
  { hz: 1000, label: "1k" },
  { hz: 10_000, label: "10k" },
  { hz: 20_000, label: "20k" },
] as const;

export const resonanceFromPosition = (position: number): number =>
  FILTER_Q_MIN + clamp01(position) * (FILTER_Q_MAX - FILTER_Q_MIN);
export const resonanceToPosition = (q: number): number => clamp01((q - FILTER_Q_MIN) / (FILTER_Q_MAX - FILTER_Q_MIN));

/** The cutoff and resonance at a point of the filter pad: cutoff to the right, resonance upwards. */
export function filterPadPoint(
  pad: { readonly left: number; readonly top: number; readonly width: number; readonly height: number },
  point: { readonly clientX: number; readonly clientY: number },
): { cutoffHz: number; q: number } {
  const x = pad.width > 0 ? (point.clientX - pad.left) / pad.width : 0;
  const y = pad.height > 0 ? (point.clientY - pad.top) / pad.height : 0.5;
  const cutoffHz = Math.min(FILTER_CUTOFF_MAX_HZ, displayFrequencyFromPosition(x));
  return { cutoffHz, q: resonanceFromPosition(1 - y) };
}

export const ENVELOPE_MAX_MS = { attack: 5000, decay: 10_000, release: 10_000 } as const;
export type EnvelopeStage = keyof typeof ENVELOPE_MAX_MS;

// Logarithmic, shifted so that it begins at 0 ms and still tells 1 from 2 ms.
const TIME_OFFSET_MS = 0.1;
const SHORTEST = Math.log(1 + TIME_OFFSET_MS);

export function envelopeTimeToPosition(stage: EnvelopeStage, ms: number): number {
  const max = ENVELOPE_MAX_MS[stage];
  const time = Math.min(max, Math.max(0, ms));
  return clamp01((Math.log(time + 1 + TIME_OFFSET_MS) - SHORTEST) / (Math.log(max + 1) - SHORTEST));
}

export function envelopeTimeFromPosition(stage: EnvelopeStage, position: number): number {
  const max = ENVELOPE_MAX_MS[stage];
  const at = clamp01(position);
  if (at === 0 || at === 1) return at * max;
  const ms = Math.exp(SHORTEST + at * (Math.log(max + 1) - SHORTEST)) - 1 - TIME_OFFSET_MS;
  return Math.min(max, Math.max(0, ms));
}

/** The time as a share of the longest one. */
export const envelopeFractionFromPosition = (stage: EnvelopeStage, position: number): number =>
  clamp01(envelopeTimeFromPosition(stage, position) / ENVELOPE_MAX_MS[stage]);

const envelopeScale = (stage: EnvelopeStage): ControlScale => ({
  toPosition: (ms) => envelopeTimeToPosition(stage, ms),
  fromPosition: (position) => envelopeTimeFromPosition(stage, position),
});

export const CUTOFF_SCALE: ControlScale = {
  toPosition: displayFrequencyToPosition,
  fromPosition: displayFrequencyFromPosition,
};
export const ATTACK_SCALE = envelopeScale("attack");
export const DECAY_SCALE = envelopeScale("decay");
export const RELEASE_SCALE = envelopeScale("release");

/** The part of its range that a value fills, from 0 to 1: from the low end, or from zero where that lies inside. */
export function rangeMarkGeometry(
  value: number,
  min: number,
  max: number,
): { left: number; width: number } | undefined {
  if (![value, min, max].every(Number.isFinite) || max <= min) return undefined;
  const at = (Math.min(max, Math.max(min, value)) - min) / (max - min);
  const from = min < 0 && max > 0 ? -min / (max - min) : 0;
  return { left: Math.min(at, from), width: Math.abs(at - from) };
}
