import type { FilterMode } from "../../effects/effectKinds.ts";
import { deepFreeze } from "../../record.ts";
import { DEFAULT_SYNTH_GENERIC_ENVELOPE, type SynthEnvelope, type SynthGenericEnvelope } from "./envelopes.ts";
import { DEFAULT_LFO, type SynthLfoParams } from "./lfo.ts";
import { DEFAULT_MOD_MATRIX, type SynthModRoute } from "./modRoute.ts";
import { defaultOscillatorParams, disabledOscillatorParams, type SynthOscillatorParams } from "./oscillator.ts";
import { DEFAULT_SYNTH_VOICE_PARAMS } from "./voiceParams.ts";
import { SYNTH_WAVEFORM_ANCHOR_POSITIONS } from "./waveformPosition.ts";

export const SYNTH_PATCH_VERSION = 3;

/** Still read, never written. It differs in its matrix, a list of slots. */
export const LEGACY_SYNTH_PATCH_VERSION = 2;
export const LEGACY_MOD_MATRIX_SLOTS = 8;

/** The complete sound of the synthesizer. Times are in milliseconds, levels from 0 to 1. */
export interface SynthPatch {
  readonly version: typeof SYNTH_PATCH_VERSION;
  readonly oscA: SynthOscillatorParams;
  readonly oscB: SynthOscillatorParams;
  readonly sub: SynthSubParams;
  readonly noise: SynthNoiseParams;
  readonly filter: SynthFilterParams;
  readonly amp: SynthAmpParams;
  readonly env2: SynthEnvelopeParams;
  readonly env3: SynthEnvelopeParams;
  readonly lfo1: SynthLfoParams;
  readonly lfo2: SynthLfoParams;
  readonly modMatrix: readonly SynthModRoute[];
  readonly masterLevel: number;
}

export interface SynthSubParams {
  readonly enabled: boolean;
  readonly waveform: "sine" | "square";
  readonly octave: -1 | -2;
  readonly level: number;
}

export interface SynthNoiseParams {
  readonly enabled: boolean;
  readonly type: "white";
  readonly level: number;
}

export interface SynthFilterParams {
  readonly enabled: boolean;
  readonly mode: FilterMode;
  readonly cutoffHz: number;
  readonly q: number;
  readonly keytrack: number;
  readonly velocityToFilter: number;
}

export interface SynthAmpParams {
  readonly envelope: SynthEnvelope;
  readonly velocityToAmp: number;
}

export interface SynthEnvelopeParams {
  readonly envelope: SynthGenericEnvelope;
}

export const SYNTH_PATCH_SECTION_KEYS = [
  "oscA",
  "oscB",
  "sub",
  "noise",
  "filter",
  "amp",
  "env2",
  "env3",
  "lfo1",
  "lfo2",
  "modMatrix",
  "masterLevel",
] as const satisfies readonly (keyof SynthPatch)[];

/** A plain sine. Its filter, amplitude envelope and level are those of the default legacy voice. */
export const DEFAULT_SYNTH_PATCH: SynthPatch = deepFreeze({
  version: SYNTH_PATCH_VERSION,
  oscA: defaultOscillatorParams(SYNTH_WAVEFORM_ANCHOR_POSITIONS.sine),
  oscB: disabledOscillatorParams(),
  sub: { enabled: false, waveform: "sine", octave: -1, level: 0.35 },
  noise: { enabled: false, type: "white", level: 0 },
  filter: {
    enabled: DEFAULT_SYNTH_VOICE_PARAMS.filterEnabled,
    mode: DEFAULT_SYNTH_VOICE_PARAMS.filterMode,
    cutoffHz: DEFAULT_SYNTH_VOICE_PARAMS.filterCutoffHz,
    q: DEFAULT_SYNTH_VOICE_PARAMS.filterQ,
    keytrack: 0,
    velocityToFilter: 0,
  },
  amp: { envelope: DEFAULT_SYNTH_VOICE_PARAMS.ampEnvelope, velocityToAmp: 1 },
  env2: { envelope: DEFAULT_SYNTH_GENERIC_ENVELOPE },
  env3: { envelope: DEFAULT_SYNTH_GENERIC_ENVELOPE },
  lfo1: DEFAULT_LFO,
  lfo2: { ...DEFAULT_LFO, rateHz: 0.25 },
  modMatrix: DEFAULT_MOD_MATRIX,
  masterLevel: DEFAULT_SYNTH_VOICE_PARAMS.gain,
});
