import { z } from "zod";
import { FILTER_MODES, FILTER_Q_MAX, FILTER_Q_MIN } from "../../effects/effectKinds.ts";
import { fieldsOf } from "../../effects/fields.ts";
import { textLength } from "../../textLength.ts";
import { SYNTH_OSCILLATOR_SAMPLE_IDS } from "../model/curatedSamples.ts";
import { SYNTH_MOD_DESTINATION_IDS } from "../model/modDestinationTable.ts";
import { SYNTH_MOD_ROUTE_CAPACITY, SYNTH_MOD_SOURCE_IDS } from "../model/modRoute.ts";
import { SYNTH_LFO_WAVEFORMS, SYNTH_WAVEFORMS } from "../model/nameSets.ts";
import { LEGACY_MOD_MATRIX_SLOTS } from "../model/synthPatch.ts";
import type { SynthOscillatorSourceUpdate } from "../model/synthPatchUpdate.ts";
import { normalizeSynthPatchUpdate } from "./normalizeSynthPatchUpdate.ts";

// What the agent and the editors may change of a patch. Every field is optional, and none may be null.

/** An update may hold every route and a whole older matrix besides. */
const MOD_MATRIX_UPDATE_CAPACITY = SYNTH_MOD_ROUTE_CAPACITY + LEGACY_MOD_MATRIX_SLOTS;

export const SYNTH_MOD_ROUTE_MAX_BYTES = 96;
export const SYNTH_PATCH_UPDATE_MAX_BYTES = 16384 + MOD_MATRIX_UPDATE_CAPACITY * SYNTH_MOD_ROUTE_MAX_BYTES;

export const synthWaveformSchema = z.enum(SYNTH_WAVEFORMS);
export const synthFilterModeSchema = z.enum(FILTER_MODES);
export const synthLfoWaveformSchema = z.enum(SYNTH_LFO_WAVEFORMS);
export const synthLfoRateModeSchema = z.enum(["free", "sync"]);
export const synthModSourceSchema = z.enum(["off", ...SYNTH_MOD_SOURCE_IDS, "filterEnv"]);
export const synthModTargetSchema = z.enum(["off", ...SYNTH_MOD_DESTINATION_IDS]);

const level = between(0, 1);

export const synthAmpEnvelopeSchema = partial({
  delayMs: between(0, 5000),
  attackMs: between(0, 5000),
  decayMs: between(0, 10000),
  sustain: level,
  releaseMs: between(0, 10000),
});

/** Takes a delay as well, which the merge drops. */
export const synthGenericEnvelopeUpdateSchema = synthAmpEnvelopeSchema;

export const synthOscillatorUnisonUpdateSchema = partial({
  voices: wholeBetween(1, 8),
  detuneCents: between(0, 100),
  spread: level,
});

const synthWaveformSourceUpdateSchema = partial({
  mode: z.literal("synth"),
  waveformPosition: between(0, 3),
  waveform: synthWaveformSchema,
});

/** Only built-in samples: the others need an asset that the caller of an update can't vouch for. */
export const synthOscillatorSampleSourceUpdateSchema = partial({
  mode: z.literal("sample"),
  sampleRef: z.strictObject({ kind: z.literal("curated"), sourceId: z.enum(SYNTH_OSCILLATOR_SAMPLE_IDS) }),
  rootMidiNote: wholeBetween(0, 127),
  pitchTracking: z.boolean(),
  startMs: between(0, 5000),
  endMs: between(0, 5000),
  fadeInMs: between(0, 500),
  fadeOutMs: between(0, 500),
  playbackMode: z.enum(["oneShot", "gate"]),
});

const SAMPLE_FIELDS = synthOscillatorSampleSourceUpdateSchema.keyof().exclude(["mode"]).options;

/**
 * Either form. The one that the fields speak for is tested alone, since a union reports the fields of one form as
 * unknown to the other.
 */
export const synthOscillatorSourceUpdateSchema = z
  .custom<SynthOscillatorSourceUpdate>()
  .superRefine((source, context) => {
    const given = fieldsOf(source);
    const isSample = given.mode === "sample" || SAMPLE_FIELDS.some((field) => given[field] !== undefined);
    const form = isSample ? synthOscillatorSampleSourceUpdateSchema : synthWaveformSourceUpdateSchema;
    for (const issue of form.safeParse(source).error?.issues ?? []) context.addIssue({ ...issue });
  });

export const synthOscillatorParamsUpdateSchema = partial({
  enabled: z.boolean(),
  source: synthOscillatorSourceUpdateSchema,
  lastSynthWaveformPosition: between(0, 3),
  lastSampleSource: synthOscillatorSampleSourceUpdateSchema.required({ mode: true }),
  level,
  octave: wholeBetween(-2, 2),
  coarseSemitones: wholeBetween(-48, 48),
  fineCents: between(-100, 100),
  unison: synthOscillatorUnisonUpdateSchema,
});

export const synthLfoParamsUpdateSchema = partial({
  enabled: z.boolean(),
  waveform: synthLfoWaveformSchema,
  rateMode: synthLfoRateModeSchema,
  rateHz: between(0.01, 40),
  syncDivision: z.string().check(...textLength(1, 16)),
  phaseDeg: between(0, 360),
  retrigger: z.boolean(),
  fadeInMs: between(0, 5000),
});

export const synthModRoutingUpdateSchema = partial({
  source: synthModSourceSchema,
  target: synthModTargetSchema,
  depth: between(-1, 1),
  remove: z.literal(true),
});

export const synthPatchUpdateObjectSchema = partial({
  masterLevel: level,
  oscA: synthOscillatorParamsUpdateSchema,
  oscB: synthOscillatorParamsUpdateSchema,
  sub: partial({ enabled: z.boolean(), waveform: z.enum(["sine", "square"]), octave: z.literal([-1, -2]), level }),
  noise: partial({ enabled: z.boolean(), type: z.literal("white"), level }),
  filter: partial({
    enabled: z.boolean(),
    mode: synthFilterModeSchema,
    cutoffHz: between(20, 18000),
    q: between(FILTER_Q_MIN, FILTER_Q_MAX),
    keytrack: level,
    velocityToFilter: level,
  }),
  amp: partial({ velocityToAmp: level, envelope: synthAmpEnvelopeSchema }),
  env2: partial({ envelope: synthGenericEnvelopeUpdateSchema }),
  env3: partial({ envelope: synthGenericEnvelopeUpdateSchema }),
  lfo1: synthLfoParamsUpdateSchema,
  lfo2: synthLfoParamsUpdateSchema,
  modMatrix: z.array(synthModRoutingUpdateSchema).max(MOD_MATRIX_UPDATE_CAPACITY),
});

export const SYNTH_PATCH_UPDATE_TOP_LEVEL_KEYS = Object.freeze(synthPatchUpdateObjectSchema.keyof().options);

export const synthPatchUpdateInputSchema = synthPatchUpdateObjectSchema.refine(
  (update) => JSON.stringify(update).length <= SYNTH_PATCH_UPDATE_MAX_BYTES,
  `synthPatch update exceeds ${SYNTH_PATCH_UPDATE_MAX_BYTES} bytes`,
);

/** Accepts the same and gives the update in the form in which it is merged and stored. */
export const synthPatchUpdateSchema = synthPatchUpdateInputSchema.transform(normalizeSynthPatchUpdate);

function partial<Fields extends z.core.$ZodLooseShape>(fields: Fields) {
  return z.strictObject(fields).partial();
}

function between(min: number, max: number) {
  return z.number().min(min).max(max);
}

function wholeBetween(min: number, max: number) {
  return z.int().min(min).max(max);
}
