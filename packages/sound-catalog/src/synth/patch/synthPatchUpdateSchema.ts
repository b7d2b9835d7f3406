/*
 * Builds the zod schemas for a partial change to a synth patch. The field tables of the model
 * supply the ranges, each section becomes a strict object with optional fields, and the sections
 * are joined into one object schema. Two layers lie on top: a limit on the size of the whole
 * update, then a transform that normalises what has passed. The section schemas are constants
 * built from one another, so their order matters: each must stand below those it uses.
 */
import { z } from "zod";
import { FILTER_MODES } from "../../effects/effectKinds.ts";
import { fieldSchemas } from "../../fieldSchemas.ts";
import { fieldsOf } from "../../fields.ts";
import { textLength } from "../../textLength.ts";
import { SYNTH_OSCILLATOR_SAMPLE_IDS } from "../model/curatedSamples.ts";
import { SYNC_DIVISION_MAX_LENGTH } from "../model/lfo.ts";
import { SYNTH_MOD_DESTINATION_IDS } from "../model/modDestinationTable.ts";
import { SYNTH_MOD_ROUTE_CAPACITY, SYNTH_MOD_SOURCE_IDS } from "../model/modRoute.ts";
import { SYNTH_LFO_WAVEFORMS, SYNTH_WAVEFORMS } from "../model/nameSets.ts";
import {
  SYNTH_AMP_ENVELOPE_FIELDS,
  SYNTH_AMP_FIELDS,
  SYNTH_FILTER_FIELDS,
  SYNTH_LFO_FIELDS,
  SYNTH_MASTER_LEVEL,
  SYNTH_NOISE_FIELDS,
  SYNTH_OSCILLATOR_FIELDS,
  SYNTH_SAMPLE_FIELDS,
  SYNTH_SAMPLE_PLAYBACK_MODE,
  SYNTH_SAMPLE_WINDOW_FIELDS,
  SYNTH_SUB_FIELDS,
  SYNTH_UNISON_FIELDS,
  SYNTH_WAVEFORM_FIELDS,
} from "../model/synthFields.ts";
import { LEGACY_MOD_MATRIX_SLOTS } from "../model/synthPatch.ts";
import type { SynthOscillatorSourceUpdate, SynthPatchUpdate } from "../model/synthPatchUpdate.ts";
import { normalizeSynthPatchUpdate } from "./normalizeSynthPatchUpdate.ts";

// What the agent and the editors may change of a patch. Every field is optional, and none may be null.

/** An update may hold every route and a whole older matrix besides. */
const MOD_MATRIX_UPDATE_CAPACITY = SYNTH_MOD_ROUTE_CAPACITY + LEGACY_MOD_MATRIX_SLOTS;

/**
 * Room for one route written as JSON. One from filterEnv to filterCutoff at depth 0.5 takes 58
 * characters, so there is some to spare.
 */
export const SYNTH_MOD_ROUTE_MAX_BYTES = 96;
/**
 * With a capacity of 377 routes this is 16384 + 377 * 96 = 52576. It grows with the capacity, so a
 * full matrix doesn't eat into the share of the other sections.
 */
export const SYNTH_PATCH_UPDATE_MAX_BYTES = 16384 + MOD_MATRIX_UPDATE_CAPACITY * SYNTH_MOD_ROUTE_MAX_BYTES;

export const synthWaveformSchema = z.enum(SYNTH_WAVEFORMS);
export const synthFilterModeSchema = z.enum(FILTER_MODES);
export const synthLfoWaveformSchema = z.enum(SYNTH_LFO_WAVEFORMS);
export const synthLfoRateModeSchema = z.enum(["free", "sync"]);
/**
 * Wider than the list of sources: "off" and "filterEnv" are accepted in an update as well.
 */
export const synthModSourceSchema = z.enum(["off", ...SYNTH_MOD_SOURCE_IDS, "filterEnv"]);
export const synthModTargetSchema = z.enum(["off", ...SYNTH_MOD_DESTINATION_IDS]);

/**
 * The generic envelopes use this same schema, so a field added for the amp is accepted in env2 and
 * env3 too.
 */
export const synthAmpEnvelopeSchema = partial(fieldSchemas(SYNTH_AMP_ENVELOPE_FIELDS));

/** Takes a delay as well, which the merge drops. */
export const synthGenericEnvelopeUpdateSchema = synthAmpEnvelopeSchema;

export const synthOscillatorUnisonUpdateSchema = partial(fieldSchemas(SYNTH_UNISON_FIELDS));

/**
 * The mode is optional here as in the sample form, so a source can be told by its other fields
 * alone.
 */
const synthWaveformSourceUpdateSchema = partial({
  mode: z.literal("synth"),
  ...fieldSchemas(SYNTH_WAVEFORM_FIELDS),
  waveform: synthWaveformSchema,
});

/** Only built-in samples: the others need an asset that the caller of an update can't vouch for. */
export const synthOscillatorSampleSourceUpdateSchema = partial({
  mode: z.literal("sample"),
  sampleRef: z.strictObject({ kind: z.literal("curated"), sourceId: z.enum(SYNTH_OSCILLATOR_SAMPLE_IDS) }),
  ...fieldSchemas(SYNTH_SAMPLE_FIELDS),
  ...fieldSchemas(SYNTH_SAMPLE_WINDOW_FIELDS),
  ...fieldSchemas({ playbackMode: SYNTH_SAMPLE_PLAYBACK_MODE }),
});

/**
 * Taken from the schema, so a new sample field is recognised without a second list. The mode has
 * to be left out because both forms have it: with it, a source that says "synth" would count as a
 * sample.
 */
const SAMPLE_FIELDS = synthOscillatorSampleSourceUpdateSchema.keyof().exclude(["mode"]).options;

/**
 * Either form. The one that the fields speak for is tested alone, since a union reports the fields of one form as
 * unknown to the other.
 */
export const synthOscillatorSourceUpdateSchema = z
  .custom<SynthOscillatorSourceUpdate>()
  .superRefine((source, context) => {
    const given = fieldsOf(source);
    // One sample field is enough, whatever the mode says: a source with mode "synth" and a
    // sampleRef is tested as a sample and refused at its mode. A field that is null counts as
    // given, so it is refused by the form it belongs to.
    const isSample = given.mode === "sample" || SAMPLE_FIELDS.some((field) => given[field] !== undefined);
    // The waveform form is also the fallback for an empty object, which passes, and for null,
    // which it refuses.
    const form = isSample ? synthOscillatorSampleSourceUpdateSchema : synthWaveformSourceUpdateSchema;
    // Only the issues are taken over, not the parsed result, so the source itself goes on as it
    // came. Their paths are relative to the source, and the enclosing schemas put "oscA" and
    // "source" in front.
    for (const issue of form.safeParse(source).error?.issues ?? []) context.addIssue({ ...issue });
  });

/**
 * Picked out to place it ahead of the source in the shape; the rest is spread in further down, so
 * a new field in the table joins the update without a change here.
 */
const { enabled: oscillatorEnabled, ...oscillatorFields } = fieldSchemas(SYNTH_OSCILLATOR_FIELDS);

/**
 * The remembered position has the same range as the live one. A remembered sample must state its
 * mode, unlike a live source, while its other fields stay optional.
 */
export const synthOscillatorParamsUpdateSchema = partial({
  enabled: oscillatorEnabled,
  source: synthOscillatorSourceUpdateSchema,
  lastSynthWaveformPosition: fieldSchemas(SYNTH_WAVEFORM_FIELDS).waveformPosition,
  lastSampleSource: synthOscillatorSampleSourceUpdateSchema.required({ mode: true }),
  ...oscillatorFields,
  unison: synthOscillatorUnisonUpdateSchema,
});

/**
 * These four are named so that the division can follow the rate in the shape; whatever else the
 * table holds comes after it.
 */
const { enabled, waveform, rateMode, rateHz, ...lfoFields } = fieldSchemas(SYNTH_LFO_FIELDS);

export const synthLfoParamsUpdateSchema = partial({
  enabled,
  waveform,
  rateMode,
  rateHz,
  syncDivision: z.string().check(...textLength(1, SYNC_DIVISION_MAX_LENGTH)),
  ...lfoFields,
});

/**
 * Taking a route away is said with true; false is refused rather than read as keeping it. No field
 * is required, so an empty entry passes at this stage.
 */
export const synthModRoutingUpdateSchema = partial({
  source: synthModSourceSchema,
  target: synthModTargetSchema,
  depth: z.number().min(-1).max(1),
  remove: z.literal(true),
});

/**
 * The satisfies clause ties the keys to the update type: a section that is added to the type and
 * forgotten here fails to compile. The version is no key of an update, so a whole patch is refused
 * at the root. The filter has the range for updates, which is narrower than the one for stored
 * patches.
 */
export const synthPatchUpdateObjectSchema = partial({
  ...fieldSchemas({ masterLevel: SYNTH_MASTER_LEVEL }),
  oscA: synthOscillatorParamsUpdateSchema,
  oscB: synthOscillatorParamsUpdateSchema,
  sub: partial(fieldSchemas(SYNTH_SUB_FIELDS)),
  noise: partial(fieldSchemas(SYNTH_NOISE_FIELDS)),
  filter: partial(fieldSchemas(SYNTH_FILTER_FIELDS)),
  amp: partial({ ...fieldSchemas(SYNTH_AMP_FIELDS), envelope: synthAmpEnvelopeSchema }),
  env2: partial({ envelope: synthGenericEnvelopeUpdateSchema }),
  env3: partial({ envelope: synthGenericEnvelopeUpdateSchema }),
  lfo1: synthLfoParamsUpdateSchema,
  lfo2: synthLfoParamsUpdateSchema,
  modMatrix: z.array(synthModRoutingUpdateSchema).max(MOD_MATRIX_UPDATE_CAPACITY),
} satisfies { readonly [Section in keyof Required<SynthPatchUpdate>]: z.ZodType });

export const SYNTH_PATCH_UPDATE_TOP_LEVEL_KEYS = Object.freeze(synthPatchUpdateObjectSchema.keyof().options);

/**
 * The capacity bounds the number of routes, and this bounds the update as a whole, measured on its
 * JSON text.
 */
export const synthPatchUpdateInputSchema = synthPatchUpdateObjectSchema.refine(
  (update) => JSON.stringify(update).length <= SYNTH_PATCH_UPDATE_MAX_BYTES,
  `synthPatch update exceeds ${SYNTH_PATCH_UPDATE_MAX_BYTES} bytes`,
);

/** Accepts the same and gives the update in the form in which it is merged and stored. */
export const synthPatchUpdateSchema = synthPatchUpdateInputSchema.transform(normalizeSynthPatchUpdate);

/**
 * Unknown keys are refused and known ones may be absent or undefined, but not null. It reaches one
 * level down only, so a nested object needs a call of its own.
 */
function partial<Fields extends z.core.$ZodLooseShape>(fields: Fields) {
  return z.strictObject(fields).partial();
}
