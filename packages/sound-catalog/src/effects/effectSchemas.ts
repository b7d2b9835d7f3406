/*
 * Builds the zod schemas for effect parameters from the same field tables that describe the
 * effects, so the ranges aren't repeated here. Each kind gets a strict schema in which every field
 * may be missing. These are collected by kind, both to check one effect's parameters and to form
 * the schema of all effects on a track. They check and never clamp: a value out of range is an
 * error here.
 */
import { z } from "zod";
import type { FieldRules } from "../fieldRules.ts";
import { fieldSchemas } from "../fieldSchemas.ts";
import { FILTER_MODES, STORED_FILTER_Q, TRACK_EFFECT_KINDS, type TrackEffectKind } from "./effectKinds.ts";
import {
  COMPRESSOR_DETECTOR_MODES,
  DELAY_MODES,
  DELAY_SYNC_DIVISIONS,
  DELAY_TIME_MODES,
  TIME_EFFECT_ROUTES,
  TRACK_EFFECT_FIELDS,
  type TrackEffectParams,
} from "./trackEffects.ts";

/** NaN and the infinities are refused too. */
export const finiteNumber = z.number();

export const trackFilterModeSchema = z.enum(FILTER_MODES);
export const trackTimeEffectRouteSchema = z.enum(TIME_EFFECT_ROUTES);
export const trackDelayModeSchema = z.enum(DELAY_MODES);
export const trackDelayTimeModeSchema = z.enum(DELAY_TIME_MODES);
export const trackCompressorDetectorModeSchema = z.enum(COMPRESSOR_DETECTOR_MODES);
export const trackDelaySyncDivisionSchema = z.enum(DELAY_SYNC_DIVISIONS);

/**
 * The wider stored range has to come after the spread, or the table's own q would replace it.
 */
export const filterEffectParamsSchema = effectParams({ ...TRACK_EFFECT_FIELDS.filter, q: STORED_FILTER_Q });
export const eqEffectParamsSchema = effectParams(TRACK_EFFECT_FIELDS.eq);
/**
 * Added after the fields were made optional, so it needs its own optional(); without that every
 * delay would have to name a division.
 */
export const delayEffectParamsSchema = effectParams(TRACK_EFFECT_FIELDS.delay).extend({
  syncDivision: trackDelaySyncDivisionSchema.optional(),
});
export const reverbEffectParamsSchema = effectParams(TRACK_EFFECT_FIELDS.reverb);
export const chorusEffectParamsSchema = effectParams(TRACK_EFFECT_FIELDS.chorus);
export const distortionEffectParamsSchema = effectParams(TRACK_EFFECT_FIELDS.distortion);
export const compressorEffectParamsSchema = effectParams(TRACK_EFFECT_FIELDS.compressor);
export const limiterEffectParamsSchema = effectParams(TRACK_EFFECT_FIELDS.limiter);
export const spectrumEffectParamsSchema = effectParams(TRACK_EFFECT_FIELDS.spectrum);

/**
 * With satisfies, a kind that lacks a schema or has one that doesn't fit is a compile error, while
 * each entry keeps its exact type for the lookups and the spread below.
 */
export const effectParamSchemaByKind = {
  filter: filterEffectParamsSchema,
  eq: eqEffectParamsSchema,
  compressor: compressorEffectParamsSchema,
  distortion: distortionEffectParamsSchema,
  limiter: limiterEffectParamsSchema,
  chorus: chorusEffectParamsSchema,
  delay: delayEffectParamsSchema,
  reverb: reverbEffectParamsSchema,
  spectrum: spectrumEffectParamsSchema,
} satisfies { [Kind in TrackEffectKind]: z.ZodType<Partial<TrackEffectParams[Kind]>> };

export const trackEffectKindSchema = z.enum(TRACK_EFFECT_KINDS);

/**
 * A chain may be empty or leave kinds out, but may not name one twice.
 */
export const trackInsertOrderSchema = z
  .array(trackEffectKindSchema)
  // Stands before the length, since no refinement runs once a length has failed.
  .superRefine((kinds, context) => {
    for (const [index, kind] of kinds.entries()) {
      // indexOf finds the first place of a kind: in eq, delay, eq the last one stands at 2 but is
      // found at 0, so it is a repeat.
      if (kinds.indexOf(kind) === index) continue;
      context.addIssue({ code: "custom", path: [index], message: `Duplicate effect kind "${kind}" in insertOrder` });
    }
  })
  .max(TRACK_EFFECT_KINDS.length);

/**
 * The chain and the parameters are checked apart from each other: an effect may have parameters
 * without standing in the chain, and the reverse.
 */
export const trackEffectsSchema = z
  .strictObject({ insertOrder: trackInsertOrderSchema, ...effectParamSchemaByKind })
  .partial();

/** The given parameters unchanged, without defaults; throws a ZodError when any of them or their names is wrong. */
export function normalizeEffectParams<Kind extends TrackEffectKind>(
  kind: Kind,
  params: unknown,
): Partial<TrackEffectParams[Kind]> {
  // An optional field may be present as undefined, and parsing keeps it. Dropping it matters to
  // whoever spreads the result over existing parameters, where it would erase a value.
  const given = Object.entries(effectParamSchemaByKind[kind].parse(params)).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given) as Partial<TrackEffectParams[Kind]>;
}

/**
 * Strict, so a misspelt parameter is reported instead of silently dropped. This has to stay a
 * function declaration: the schemas above call it while the module loads, before a const down here
 * would have its value.
 */
function effectParams<Rules extends FieldRules>(rules: Rules) {
  return z.strictObject(fieldSchemas(rules)).partial();
}
