import type { EffectDescriptor } from "./effectDescriptor.ts";
import { EFFECT_KIND_NUMBERS, effectDelayFrames } from "./effectLayout.ts";

/** The most frames that a limiter looks ahead. */
export const MAX_LOOKAHEAD_FRAMES = 255;
const DEFAULT_LOOKAHEAD_MS = 2;

const DISTORTION_OVERSAMPLING_FRAMES = 6;

/**
 * How much later the sound comes out of an effect with these settings. The host delays it by that, and the page holds the
 * other tracks back as long.
 */
export function effectLatencyFrames(effect: EffectDescriptor, sampleRate: number): number {
  switch (effect.kind) {
    case "distortion":
      return effect.quality >= 0.5 ? DISTORTION_OVERSAMPLING_FRAMES : 0;
    case "limiter":
      return effect.mode === 1 ? lookaheadFrames(effect.lookaheadMs, sampleRate) : 0;
    case "filter":
    case "eq":
    case "compressor":
    case "chorus":
    case "delay":
    case "reverb":
    case "spectrum":
      return 0;
  }
}

/** In single precision, where 2 ms at 48 kHz are a little more than 96 frames. */
function lookaheadFrames(lookaheadMs = DEFAULT_LOOKAHEAD_MS, sampleRate: number): number {
  const seconds = Math.fround(Math.fround(lookaheadMs) * Math.fround(0.001));
  const frames = Math.ceil(Math.fround(seconds * Math.fround(sampleRate)));
  const memoryFrames = effectDelayFrames(EFFECT_KIND_NUMBERS.limiter, sampleRate);
  return Math.max(1, Math.min(frames, memoryFrames - 1, MAX_LOOKAHEAD_FRAMES));
}
