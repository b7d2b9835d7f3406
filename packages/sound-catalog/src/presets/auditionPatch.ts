import { defaultSynthOscillatorSource, type SynthOscillatorParams } from "../synth/model/oscillator.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { normalizeSynthPatch } from "../synth/patch/normalizeSynthPatch.ts";

/** A preset's patch as it can be heard before its samples are in the project: without the oscillators that play them. */
export function withEmbeddedSampleOscillatorsDisabled(patch: SynthPatch): SynthPatch {
  const copy = normalizeSynthPatch(patch);
  return { ...copy, oscA: withoutEmbeddedSample(copy.oscA), oscB: withoutEmbeddedSample(copy.oscB) };
}

function withoutEmbeddedSample(oscillator: SynthOscillatorParams): SynthOscillatorParams {
  const { source, lastSynthWaveformPosition } = oscillator;
  if (source.mode !== "sample" || source.sampleRef.kind !== "embedded") return oscillator;
  return { ...oscillator, enabled: false, source: defaultSynthOscillatorSource(lastSynthWaveformPosition) };
}
