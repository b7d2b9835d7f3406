import type { TrackEffectKind } from "@corvane/sound-catalog";

/** The engine's numbers of the effect kinds. Lists with an entry for each kind hold that of number n at n - 1. */
export const EFFECT_KIND_NUMBERS: Readonly<Record<TrackEffectKind, number>> = {
  filter: 1,
  eq: 2,
  compressor: 3,
  limiter: 4,
  delay: 5,
  chorus: 6,
  reverb: 7,
  distortion: 8,
  spectrum: 9,
};

const { filter, eq, compressor, distortion, limiter, chorus, delay, reverb } = EFFECT_KIND_NUMBERS;

/** The kinds of a full rack, in the order of its slots. */
export const DEFAULT_RACK_KINDS: readonly number[] = [
  filter,
  eq,
  compressor,
  distortion,
  limiter,
  chorus,
  delay,
  reverb,
];

/** What each effect kind needs of the engine; page and host must agree on it before anything plays. */
export interface EffectLayoutTable {
  sampleRate: number;
  /** Of kinds 1 to 8, as are the delay frames. */
  stateSizes: number[];
  /** Frames of delay memory at the sample rate. */
  delayFrames: number[];
}

export const EFFECT_LAYOUT_KIND_COUNT = 8;

const STATE_SIZES = [24, 19, 18, 276, 24, 20, 26, 75];
const OTHER_STATE_SIZE = 16;

export function buildEffectLayoutTable(sampleRate = 48000): EffectLayoutTable {
  const kinds = Array.from({ length: EFFECT_LAYOUT_KIND_COUNT }, (_, index) => index + 1);
  return {
    sampleRate,
    stateSizes: kinds.map(effectStateSize),
    delayFrames: kinds.map((kind) => effectDelayFrames(kind, sampleRate)),
  };
}

export function effectStateSize(kind: number): number {
  return STATE_SIZES[kind - 1] ?? OTHER_STATE_SIZE;
}

export function effectDelayFrames(kind: number, sampleRate: number): number {
  if (!Number.isFinite(sampleRate) || sampleRate <= 0) return 0;
  switch (kind) {
    case limiter:
      return Math.trunc(sampleRate * 0.005) + 8;
    case delay:
      return Math.max(512, Math.trunc(sampleRate * 2));
    case chorus:
      return Math.max(512, Math.trunc(sampleRate * 0.05) + 256);
    case reverb:
      return Math.trunc(sampleRate);
    default:
      return 0;
  }
}
