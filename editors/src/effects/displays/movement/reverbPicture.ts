import { clamp01 } from "@corvane/page/ui";
import { limit, type Point, shareOf } from "../drawing/points.ts";

export interface ReverbShape {
  /** In seconds. */
  readonly decay: number;
  readonly wet: number;
  readonly preDelayMs: number;
  readonly size: number;
  readonly dampingHz: number;
  readonly lowCutHz: number;
  readonly width: number;
}

export const [REVERB_WIDTH, REVERB_HEIGHT] = [136, 62];
export const REVERB_MIDDLE_Y = REVERB_HEIGHT / 2;
const LONGEST_SECONDS = 10;
const TAIL_POINTS = 30;

/** The first tenths of a second, in which most happens, have the most room. */
export const reverbX = (seconds: number): number =>
  6 + (Math.log(1 + 9 * limit(seconds, 0, LONGEST_SECONDS)) / Math.log(1 + 9 * LONGEST_SECONDS)) * 124;

export interface ReverbPicture {
  readonly wet: number;
  readonly decaySeconds: number;
  readonly preDelaySeconds: number;
  readonly reflections: readonly { readonly x: number; readonly halfHeight: number; readonly opacity: number }[];
  /** Its upper edge from left to right, then its lower one back. */
  readonly tail: readonly Point[];
  readonly tailStartX: number;
  readonly tailEndX: number;
  /** How much of the treble is left in the middle of the tail and at its end. */
  readonly middleTint: number;
  readonly endTint: number;
}

export function reverbPicture(shape: ReverbShape): ReverbPicture {
  const wet = clamp01(shape.wet);
  const decaySeconds = limit(shape.decay, 0.1, LONGEST_SECONDS);
  const preDelaySeconds = limit(shape.preDelayMs, 0, 10_000) / 1000;
  const size = shareOf(shape.size, 0.5, 1.5);
  const spread = 0.02 + size * 0.06;

  const count = Math.round(5 + size * 4);
  const reflections = Array.from({ length: count }, (_, index) => {
    const share = index / (count - 1);
    const jitter = Math.sin(1.7 * index + size) * 0.06 * (1 - share);
    return {
      x: reverbX(preDelaySeconds + clamp01(share + jitter) * spread),
      halfHeight: (18 - 1.35 * index) * (0.42 + 0.58 * wet) * (1 - 0.34 * share),
      opacity: Math.max(0.08, 0.22 + 0.45 * wet - 0.018 * index),
    };
  });

  const width = limit(shape.width, 0, 2);
  const lowCut = shareOf(shape.lowCutHz, 20, 1000);
  const edge = Array.from({ length: TAIL_POINTS }, (_, index) => {
    const share = index / (TAIL_POINTS - 1);
    const envelope = Math.exp(-2.8 * share) * (0.34 + 0.66 * wet);
    const thinning = lowCut * (0.22 + 0.5 * (1 - share));
    return {
      x: reverbX(preDelaySeconds + spread + share * decaySeconds),
      halfHeight: (7 + 11 * width) * envelope * (1 - thinning),
    };
  });
  const upper = edge.map(({ x, halfHeight }): Point => [x, REVERB_MIDDLE_Y - halfHeight]);
  const lower = edge.map(({ x, halfHeight }): Point => [x, REVERB_MIDDLE_Y + halfHeight]).reverse();
  const damping = 1.15 + (1 - shareOf(shape.dampingHz, 500, 16_000)) * 3.35;
  return {
    wet,
    decaySeconds,
    preDelaySeconds,
    reflections,
    tail: [...upper, ...lower],
    tailStartX: edge[0]!.x,
    tailEndX: edge.at(-1)!.x,
    middleTint: Math.exp(-(14 / (TAIL_POINTS - 1)) * damping),
    endTint: Math.exp(-damping),
  };
}

/** What is left of a sound that began `age` seconds ago: a 25th after the decay time. */
export function reverbStrength(age: number, decaySeconds: number): number {
  return age >= 0 && age < Infinity ? Math.exp(-age / Math.max(0.05, decaySeconds / Math.log(25))) : 0;
}
