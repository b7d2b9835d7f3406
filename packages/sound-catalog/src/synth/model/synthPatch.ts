/*
 * Defines the shape of a patch, the list of its sections and the patch that stands for untouched
 * settings. Most of the small sections take both their type and their defaults from the same field
 * rules, so a field added to a rule set appears in the type and in the default patch together. The
 * oscillators, envelopes, LFOs and the matrix bring their defaults from their own models. The
 * default patch is built once, when the module loads, and is frozen deeply because its users share
 * the one object.
 */
import { defaultsOf, type FieldValues } from "../../fieldRules.ts";
import { deepFreeze } from "../../record.ts";
import { DEFAULT_SYNTH_GENERIC_ENVELOPE, type SynthEnvelope, type SynthGenericEnvelope } from "./envelopes.ts";
import { DEFAULT_LFO, type SynthLfoParams } from "./lfo.ts";
import { DEFAULT_MOD_MATRIX, type SynthModRoute } from "./modRoute.ts";
import { defaultOscillatorParams, disabledOscillatorParams, type SynthOscillatorParams } from "./oscillator.ts";
import {
  SYNTH_AMP_ENVELOPE_FIELDS,
  SYNTH_AMP_FIELDS,
  SYNTH_FILTER_FIELDS,
  SYNTH_MASTER_LEVEL,
  SYNTH_NOISE_FIELDS,
  SYNTH_SUB_FIELDS,
} from "./synthFields.ts";
import { SYNTH_WAVEFORM_ANCHOR_POSITIONS } from "./waveformPosition.ts";

/**
 * The patch type uses this literal, so raising it makes code that still writes the old number fail
 * to compile.
 */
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
  /**
   * A list of any length that holds just the routes in use; the default patch has none.
   */
  readonly modMatrix: readonly SynthModRoute[];
  readonly masterLevel: number;
}

export type SynthSubParams = Readonly<FieldValues<typeof SYNTH_SUB_FIELDS>>;
export type SynthNoiseParams = Readonly<FieldValues<typeof SYNTH_NOISE_FIELDS>>;
export type SynthFilterParams = Readonly<FieldValues<typeof SYNTH_FILTER_FIELDS>>;

/**
 * The velocity amount lies beside the envelope, not in it. This envelope has a delay, which the
 * generic one of env2 and env3 lacks.
 */
interface SynthAmpParams extends Readonly<FieldValues<typeof SYNTH_AMP_FIELDS>> {
  readonly envelope: SynthEnvelope;
}

interface SynthEnvelopeParams {
  readonly envelope: SynthGenericEnvelope;
}

/**
 * The type check proves that each name is a key of the patch, but not that no key was forgotten.
 * The order matters too: with the version in front, it has to match the key order of the default
 * patch.
 */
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

/** A plain sine. */
export const DEFAULT_SYNTH_PATCH: SynthPatch = deepFreeze({
  version: SYNTH_PATCH_VERSION,
  oscA: defaultOscillatorParams(SYNTH_WAVEFORM_ANCHOR_POSITIONS.sine),
  oscB: disabledOscillatorParams(),
  sub: defaultsOf(SYNTH_SUB_FIELDS),
  noise: defaultsOf(SYNTH_NOISE_FIELDS),
  filter: defaultsOf(SYNTH_FILTER_FIELDS),
  amp: { envelope: defaultsOf(SYNTH_AMP_ENVELOPE_FIELDS), ...defaultsOf(SYNTH_AMP_FIELDS) },
  env2: { envelope: DEFAULT_SYNTH_GENERIC_ENVELOPE },
  env3: { envelope: DEFAULT_SYNTH_GENERIC_ENVELOPE },
  lfo1: DEFAULT_LFO,
  lfo2: { ...DEFAULT_LFO, rateHz: 0.25 },
  modMatrix: DEFAULT_MOD_MATRIX,
  masterLevel: SYNTH_MASTER_LEVEL.default,
});
