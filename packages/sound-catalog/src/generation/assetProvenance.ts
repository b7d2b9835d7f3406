/*
 * Defines the checks for the record that is kept with a generated sound, in a full form and in one
 * without the prompt. The record types share groups of fields, and the literals for version and
 * kind tell them apart. The two unions gather the four shapes of each form, and the inferred types
 * come from those unions. Redaction itself only takes the prompt off and parses nothing, so a
 * caller that needs the result checked has to run the redacted schema. Loops get one more rule in
 * both forms: their output must have the planned number of frames.
 */
import { z } from "zod";
import { textLength } from "../textLength.ts";
import { soundGenerationContextSchema } from "./generationContext.ts";
import { SOUND_GENERATION_LOOP_BARS } from "./loopTiming.ts";
import {
  loopTrustedGeneratedNormalizationSchema,
  oneShotTrustedGeneratedNormalizationSchema,
  sampleTrustedGeneratedNormalizationSchema,
} from "./trustedNormalization.ts";

/**
 * Where a generated sound came from, kept beside it for good. New sounds get version 2. What leaves the project carries
 * the redacted form, without the prompt.
 */
export type GeneratedAssetProvenance = z.infer<typeof generatedAssetProvenanceSchema>;
export type RedactedGeneratedAssetProvenance = z.infer<typeof redactedGeneratedAssetProvenanceSchema>;

/**
 * The older, looser report: profile and media type are free text within a length, both durations
 * may be 0, and there is no output frame count. Being strict, it refuses a version 2 report, which
 * carries that count.
 */
export const generatedAssetNormalizationV1Schema = z.strictObject({
  profileId: z.string().check(...textLength(1, 128)),
  profileVersion: z.string().check(...textLength(1, 64)),
  sourceMediaType: z.string().check(...textLength(1, 128)),
  sourceChannels: z.int().positive(),
  sourceSampleRate: z.int().positive(),
  sourceDurationSeconds: z.number().nonnegative(),
  outputChannels: z.int().positive(),
  outputSampleRate: z.int().positive(),
  outputDurationSeconds: z.number().nonnegative(),
  trimStartFrames: z.int().nonnegative(),
  trimEndFrames: z.int().nonnegative(),
  gainDb: z.number(),
  peakDbfs: z.number(),
});

const origin = z.literal("generated");

/**
 * Spread into both versions. The prompt may have 4000 characters here, though the request schemas
 * stop at 1000.
 */
const generation = {
  generatedAt: z.iso.datetime(),
  prompt: z.string().check(...textLength(1, 4000)),
  provider: z.string().check(...textLength(1, 128)),
  model: z.string().check(...textLength(1, 256)),
  seed: z.int().optional(),
};

/**
 * Taking the fields from the request's context schema keeps their limits the same in both places,
 * such as a tempo above 0 and up to 999. The key stays optional under its new name.
 */
const { tempoBpm, meter, key } = soundGenerationContextSchema.shape;
const context = { generationTempoBpm: tempoBpm, generationMeter: meter, generationKey: key };

export const generatedAssetProvenanceV1Schema = z.strictObject({
  version: z.literal(1),
  origin,
  ...generation,
  normalization: generatedAssetNormalizationV1Schema,
});

/**
 * The root note is required here although a request may leave it out, so whoever writes the record
 * has to settle on one first.
 */
export const generatedOneShotAssetProvenanceV2Schema = z.strictObject({
  version: z.literal(2),
  origin,
  generationKind: z.literal("one_shot"),
  ...generation,
  rootMidiNote: z.int().min(0).max(127),
  normalization: oneShotTrustedGeneratedNormalizationSchema,
});

export const generatedSampleAssetProvenanceV2Schema = z.strictObject({
  version: z.literal(2),
  origin,
  generationKind: z.literal("sample"),
  ...generation,
  requestedDurationSeconds: z.number().min(1).max(30),
  ...context,
  normalization: sampleTrustedGeneratedNormalizationSchema,
});

/**
 * Kept without the frame count rule, because both loop forms are built from it: `omit` makes a new
 * object from the fields, and the rule has to be put on each result separately.
 */
const loopProvenance = z.strictObject({
  version: z.literal(2),
  origin,
  generationKind: z.literal("loop"),
  ...generation,
  bars: z.literal(SOUND_GENERATION_LOOP_BARS),
  targetFrameCount: z.int().positive(),
  ...context,
  normalization: loopTrustedGeneratedNormalizationSchema,
});

export const generatedLoopAssetProvenanceV2Schema = withTargetLength(loopProvenance);

/**
 * The literals let at most one member match: version 1 stands alone, and the version 2 records
 * differ in `generationKind`.
 */
export const generatedAssetProvenanceSchema = z.union([
  generatedAssetProvenanceV1Schema,
  generatedOneShotAssetProvenanceV2Schema,
  generatedSampleAssetProvenanceV2Schema,
  generatedLoopAssetProvenanceV2Schema,
]);

const withoutPrompt = { prompt: true } as const;

export const redactedGeneratedAssetProvenanceV1Schema = generatedAssetProvenanceV1Schema.omit(withoutPrompt);
export const redactedGeneratedOneShotAssetProvenanceV2Schema =
  generatedOneShotAssetProvenanceV2Schema.omit(withoutPrompt);
export const redactedGeneratedSampleAssetProvenanceV2Schema =
  generatedSampleAssetProvenanceV2Schema.omit(withoutPrompt);
export const redactedGeneratedLoopAssetProvenanceV2Schema = withTargetLength(loopProvenance.omit(withoutPrompt));

/**
 * The members are strict, so a record that still has its prompt is refused here rather than
 * silently stripped.
 */
export const redactedGeneratedAssetProvenanceSchema = z.union([
  redactedGeneratedAssetProvenanceV1Schema,
  redactedGeneratedOneShotAssetProvenanceV2Schema,
  redactedGeneratedSampleAssetProvenanceV2Schema,
  redactedGeneratedLoopAssetProvenanceV2Schema,
]);

/** The asset from which a redacted record was taken. */
export const generatedAssetProvenanceSourceSchema = z.strictObject({
  projectId: z.string().check(...textLength(1, 128)),
  assetId: z.string().check(...textLength(1, 128)),
  contentHash: z.string().regex(/^[0-9a-f]{64}$/),
});

export type GeneratedAssetProvenanceSource = z.infer<typeof generatedAssetProvenanceSourceSchema>;

export function redactGeneratedAssetProvenance(
  provenance: GeneratedAssetProvenance | RedactedGeneratedAssetProvenance,
): RedactedGeneratedAssetProvenance {
  // The `undefined` default gives `prompt` a place in the type even where the record is already
  // redacted, so redacting twice does no harm. The copy is shallow: `normalization` is the same
  // object as in the argument.
  const { prompt, ...redacted } = { prompt: undefined, ...provenance };
  return redacted;
}

/** A loop of any other length would drift against the bars. */
function withTargetLength<
  Schema extends z.ZodType<{ targetFrameCount: number; normalization: { outputFrameCount: number } }>,
>(schema: Schema): Schema {
  // The match is exact, with no tolerance: a target of 88615 frames refuses an output of 88616.
  // The path puts the issue on the output count, not on the whole record.
  return schema.refine(({ targetFrameCount, normalization }) => normalization.outputFrameCount === targetFrameCount, {
    path: ["normalization", "outputFrameCount"],
    message: "loop normalization outputFrameCount must match targetFrameCount",
  });
}
