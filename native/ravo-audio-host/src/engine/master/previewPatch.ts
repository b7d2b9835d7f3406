import type { SynthPatchWire } from "@corvane/agent/audioEngine";
import { DEFAULT_SYNTH_PATCH } from "@corvane/sound-catalog";

const { oscA, sub, noise, lfo1, lfo2, env2, env3 } = DEFAULT_SYNTH_PATCH;
const triangle = { ...oscA, source: { mode: "synth", waveformPosition: 1 } } as const;

/** Notes of a file that names no instrument: something plucked, which suits melodies, chords and basses alike. */
export const PREVIEW_PATCH: SynthPatchWire = {
  patchVersion: 2,
  gain: 1,
  masterLevel: 0.3,
  oscA: triangle,
  oscB: { ...triangle, enabled: false },
  sub: { ...sub, enabled: false },
  noise: { ...noise, enabled: false },
  lfo1,
  lfo2,
  env2,
  env3,
  modMatrix: [],
  ampEnvelope: { delayMs: 0, attackMs: 2, decayMs: 1500, sustain: 0.15, releaseMs: 200 },
  velocityToAmp: 1,
};
