import type { EffectDescriptor } from "@corvane/agent/audioEngine";
import { DistortionEffect } from "./distortion/distortionEffect.ts";
import { CompressorEffect } from "./dynamics/compressorEffect.ts";
import { LimiterEffect } from "./dynamics/limiterEffect.ts";
import type { EffectCore } from "./effectCore.ts";
import type { EffectKind } from "./effectKind.ts";
import type { EffectPlace } from "./effectPath.ts";
import { SlotEffect } from "./slotEffect.ts";
import { ChorusEffect } from "./space/chorusEffect.ts";
import { DelayEffect } from "./space/delayEffect.ts";
import { ReverbEffect } from "./space/reverbEffect.ts";
import { SpectrumEffect } from "./spectrum/spectrumEffect.ts";
import { EqEffect } from "./tone/eqEffect.ts";
import { FilterEffect } from "./tone/filterEffect.ts";

/**
 * Makes an effect with its first settings, which hold at once. It stays of its kind: a slot that gets another kind
 * gets another effect.
 *
 * ```ts
 * const effect = createEffect(descriptor, 48000);
 * effect.fadeIn(); // when it joins a chain that is sounding
 * effect.process(left, right, 0, 128);
 * ```
 */
export function createEffect(
  descriptor: EffectDescriptor,
  sampleRate: number,
  place: EffectPlace = "insert",
): SlotEffect {
  return new SlotEffect(descriptor, sampleRate, place, () => createCore(descriptor.kind, sampleRate));
}

function createCore(kind: EffectKind, sampleRate: number): EffectCore<EffectDescriptor> {
  switch (kind) {
    case "filter":
      return new FilterEffect(sampleRate);
    case "eq":
      return new EqEffect(sampleRate);
    case "compressor":
      return new CompressorEffect(sampleRate);
    case "distortion":
      return new DistortionEffect(sampleRate);
    case "limiter":
      return new LimiterEffect(sampleRate);
    case "chorus":
      return new ChorusEffect(sampleRate);
    case "delay":
      return new DelayEffect(sampleRate);
    case "reverb":
      return new ReverbEffect(sampleRate);
    case "spectrum":
      return new SpectrumEffect();
  }
}
