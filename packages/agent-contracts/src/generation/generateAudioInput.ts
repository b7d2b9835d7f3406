/*
 * Describes what an agent sends to generate a sample or a loop onto a named track, built from the
 * catalog's request schemas.
 */
import { loopGenerationRequestSchema, sampleGenerationRequestSchema, textLength } from "@corvane/sound-catalog";
import { z } from "zod";

// The studio adds the version and the musical context itself, so the agent may send neither.
const addedByStudio = { version: true, generationContext: true } as const;

/**
 * Omitting a field from these strict schemas means that sending it is refused as an unrecognized
 * key, not silently dropped.
 */
export const publicSampleGenerationRequestSchema = sampleGenerationRequestSchema.omit(addedByStudio);
export const publicLoopGenerationRequestSchema = loopGenerationRequestSchema.omit(addedByStudio);

export const publicAudioGenerationRequestSchema = z.discriminatedUnion("kind", [
  publicSampleGenerationRequestSchema,
  publicLoopGenerationRequestSchema,
]);

/**
 * Trimming comes before the length test, so blanks alone are too short and outer blanks don't
 * count towards 256.
 */
const name = z
  .string()
  .trim()
  .check(...textLength(1, 256));

export const generateAudioInputSchema = z.strictObject({
  trackName: name,
  startBeat: z.number().min(0).optional(),
  clipName: name.optional(),
  request: publicAudioGenerationRequestSchema,
});

export type GenerateAudioInput = z.infer<typeof generateAudioInputSchema>;
