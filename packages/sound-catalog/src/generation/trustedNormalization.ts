/*
 * Checks the report on a normalised sound, in a general form that admits the profile of each kind
 * and in three narrower ones. The provenance schemas use the narrower ones, so a record of one
 * kind can't hold a report made under another kind's profile.
 */
import { z } from "zod";
import { SOUND_GENERATION_PROFILE_IDS, soundGenerationProfileIdSchema } from "./generationKinds.ts";

/** What the audio host reports after it has normalised a generated sound. */
export const trustedGeneratedNormalizationSchema = z.strictObject({
  profileId: soundGenerationProfileIdSchema,
  profileVersion: z.literal("1"),
  sourceMediaType: z.literal("audio/wav"),
  sourceChannels: z.int().positive(),
  sourceSampleRate: z.int().positive(),
  sourceDurationSeconds: z.number().nonnegative(),
  outputChannels: z.int().positive(),
  outputSampleRate: z.int().positive(),
  outputFrameCount: z.int().positive(),
  outputDurationSeconds: z.number().positive(),
  trimStartFrames: z.int().nonnegative(),
  trimEndFrames: z.int().nonnegative(),
  gainDb: z.number(),
  peakDbfs: z.number(),
});

/**
 * `extend` replaces only `profileId`; the other fields and the refusal of unknown keys carry over.
 */
export const oneShotTrustedGeneratedNormalizationSchema = trustedGeneratedNormalizationSchema.extend({
  profileId: z.literal(SOUND_GENERATION_PROFILE_IDS.one_shot),
});

export const sampleTrustedGeneratedNormalizationSchema = trustedGeneratedNormalizationSchema.extend({
  profileId: z.literal(SOUND_GENERATION_PROFILE_IDS.sample),
});

export const loopTrustedGeneratedNormalizationSchema = trustedGeneratedNormalizationSchema.extend({
  profileId: z.literal(SOUND_GENERATION_PROFILE_IDS.loop),
});

export type TrustedGeneratedNormalization = z.infer<typeof trustedGeneratedNormalizationSchema>;
