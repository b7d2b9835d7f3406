import type { SynthPatchWire } from "@corvane/agent/audioEngine";
import {
  DEFAULT_SYNTH_PATCH,
  mergeSynthPatch,
  SYNTH_OSCILLATOR_SAMPLE_IDS,
  type SynthPatch,
  type SynthPatchUpdate,
  synthSampleReferenceKey,
} from "@corvane/sound-catalog";

/** The buffer that each of the curated samples is registered under. */
export const CURATED_BUFFER_IDS: Readonly<Record<string, number>> = Object.fromEntries(
  SYNTH_OSCILLATOR_SAMPLE_IDS.map((id, index) => [id, index + 1]),
);

/** The default sound, a plain sine, with some changes. */
export function patchWith(...changes: readonly SynthPatchUpdate[]): SynthPatchWire {
  return engineForm(changes.reduce((patch, change) => mergeSynthPatch(patch, change), DEFAULT_SYNTH_PATCH));
}

/** What the studio makes of a patch for the engine, at no level of its own. */
export function engineForm(patch: SynthPatch): SynthPatchWire {
  const { oscA, oscB, sub, noise, filter, amp, env2, env3, lfo1, lfo2, modMatrix, masterLevel } = patch;
  return {
    patchVersion: 2,
    gain: 1,
    masterLevel,
    oscA: oscillator(oscA),
    oscB: oscillator(oscB),
    sub,
    noise,
    lfo1,
    lfo2,
    modMatrix,
    ...(filter.enabled && { filter: { ...filter, enabled: true } }),
    ampEnvelope: amp.envelope,
    velocityToAmp: amp.velocityToAmp,
    env2,
    env3,
  };
}

function oscillator({ source, ...rest }: SynthPatch["oscA"]): SynthPatchWire["oscA"] {
  if (source.mode === "synth") return { ...rest, source };
  const { sampleRef, ...region } = source;
  const sampleId = synthSampleReferenceKey(sampleRef);
  return { ...rest, source: { ...region, sampleId, bufferId: CURATED_BUFFER_IDS[sampleId] } };
}
