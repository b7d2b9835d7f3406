import { z } from "zod";
import { FILTER_MODES, TRACK_EFFECT_KINDS, type TrackEffectKind } from "./effectKinds.ts";
import {
  COMPRESSOR_DETECTOR_MODES,
  DELAY_MODES,
  DELAY_SYNC_DIVISIONS,
  DELAY_TIME_MODES,
  TIME_EFFECT_ROUTES,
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

export const filterEffectParamsSchema = effectParams({
  cutoffHz: between(20, 20000),
  // Wider than the range that is played, into which normalising brings it.
  q: between(0.1, 24),
  mix: between(0, 1),
  mode: trackFilterModeSchema,
  slopeDbOct: z.literal([12, 24]),
});

export const eqEffectParamsSchema = effectParams({
  lowDb: between(-24, 24),
  midDb: between(-24, 24),
  highDb: between(-24, 24),
});

export const delayEffectParamsSchema = effectParams({
  timeSeconds: between(0.01, 2),
  feedback: between(0, 0.95),
  wet: between(0, 1),
  route: trackTimeEffectRouteSchema,
  dampingHz: between(2000, 10000),
  mode: trackDelayModeSchema,
  timeMode: trackDelayTimeModeSchema,
  stereoOffsetMs: between(0, 500),
  syncDivision: trackDelaySyncDivisionSchema,
});

export const reverbEffectParamsSchema = effectParams({
  decaySeconds: between(0.1, 10),
  wet: between(0, 1),
  route: trackTimeEffectRouteSchema,
  preDelayMs: between(0, 200),
  size: between(0.5, 1.5),
  dampingHz: between(500, 16000),
  lowCutHz: between(20, 1000),
  width: between(0, 2),
});

export const chorusEffectParamsSchema = effectParams({
  frequencyHz: between(0.01, 20),
  delayTimeMs: between(0.1, 20),
  depth: between(0, 1),
  wet: between(0, 1),
  route: trackTimeEffectRouteSchema,
  voices: between(2, 3),
  stereoPhaseDeg: between(0, 180),
  feedback: between(-0.95, 0.95),
});

export const distortionEffectParamsSchema = effectParams({
  amount: between(0, 1),
  wet: between(0, 1),
  curve: between(0, 3),
  toneHz: between(1000, 20000),
  outputDb: between(-12, 12),
  quality: z.literal([0, 1]),
});

export const compressorEffectParamsSchema = effectParams({
  thresholdDb: between(-80, 0),
  ratio: between(1, 20),
  attackSeconds: between(0.0001, 1),
  releaseSeconds: between(0.001, 2),
  kneeDb: between(0, 24),
  makeupDb: between(-24, 24),
  autoMakeup: z.boolean(),
  sidechainHpfHz: between(20, 500),
  detectorMode: trackCompressorDetectorModeSchema,
});

export const limiterEffectParamsSchema = effectParams({
  thresholdDb: between(-80, 0),
  ceilingDb: between(-80, 0),
  releaseMs: between(20, 500),
  lookaheadMs: between(0.5, 5),
  mode: z.literal([0, 1]),
});

export const spectrumEffectParamsSchema = effectParams({ decay: between(0, 1) });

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

export const trackInsertOrderSchema = z
  .array(trackEffectKindSchema)
  // Stands before the length, since no refinement runs once a length has failed.
  .superRefine((kinds, context) => {
    for (const [index, kind] of kinds.entries()) {
      if (kinds.indexOf(kind) === index) continue;
      context.addIssue({ code: "custom", path: [index], message: `Duplicate effect kind "${kind}" in insertOrder` });
    }
  })
  .max(TRACK_EFFECT_KINDS.length);

export const trackEffectsSchema = z
  .strictObject({ insertOrder: trackInsertOrderSchema, ...effectParamSchemaByKind })
  .partial();

/** The given parameters unchanged, without defaults; throws a ZodError when any of them or their names is wrong. */
export function normalizeEffectParams<Kind extends TrackEffectKind>(
  kind: Kind,
  params: unknown,
): Partial<TrackEffectParams[Kind]> {
  const given = Object.entries(effectParamSchemaByKind[kind].parse(params)).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given) as Partial<TrackEffectParams[Kind]>;
}

function effectParams<Fields extends z.core.$ZodLooseShape>(fields: Fields) {
  return z.strictObject({ enabled: z.boolean(), ...fields }).partial();
}

function between(min: number, max: number) {
  return finiteNumber.min(min).max(max);
}
