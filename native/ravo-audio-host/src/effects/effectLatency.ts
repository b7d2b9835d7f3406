import { EFFECT_KIND_NUMBERS, type EffectDescriptor, effectDelayFrames } from "@corvane/agent/audioEngine";
import { OVERSAMPLING_LATENCY_FRAMES } from "./distortion/oversampledShaper.ts";

/** The most frames that a limiter looks ahead. */
export const MAX_LOOKAHEAD_FRAMES = 255;

/**
 * How much later the sound comes out of an effect with these settings. The studio works out the same frames to keep
 * its tracks together, so a limiter's are calculated in single precision, as there.
 */
export function effectLatencyFrames(descriptor: EffectDescriptor, sampleRate: number): number {
  if (descriptor.kind === "distortion") return descriptor.quality >= 0.5 ? OVERSAMPLING_LATENCY_FRAMES : 0;
  if (descriptor.kind !== "limiter" || descriptor.mode !== 1) return 0;
  const seconds = Math.fround(Math.fround(descriptor.lookaheadMs) * Math.fround(0.001));
  const frames = Math.ceil(Math.fround(seconds * Math.fround(sampleRate)));
  const memoryFrames = effectDelayFrames(EFFECT_KIND_NUMBERS.limiter, sampleRate);
  return Math.min(Math.max(frames, 1), memoryFrames - 1, MAX_LOOKAHEAD_FRAMES);
}
