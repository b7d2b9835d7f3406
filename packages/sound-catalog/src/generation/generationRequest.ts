import { z } from "zod";
import { textLength } from "../textLength.ts";
import { soundGenerationContextSchema } from "./generationContext.ts";
import { soundGenerationLoopBarsSchema } from "./loopTiming.ts";

export const SOUND_GENERATION_REQUEST_VERSION = 1;

/** The note of a one-shot for which no other was asked: it is made at it, and then taken for it. */
export const DEFAULT_ROOT_MIDI_NOTE = 60;

const version = z.literal(SOUND_GENERATION_REQUEST_VERSION);
const prompt = z
  .string()
  .trim()
  .check(...textLength(1, 1000));

const oneShotFields = {
  prompt,
  category: z.enum(["bass", "lead", "pad", "pluck", "keys", "fx"]),
  durationMs: z.int().min(1000).max(10000),
  rootMidiNote: z.int().min(0).max(127).optional(),
};

/** What the service is sent for a one-shot. */
export const oneShotGenerationRequestSchema = z.strictObject({ version, ...oneShotFields });

/** What the agent fills in. */
export const publicOneShotGenerationRequestSchema = z.strictObject(oneShotFields);

/** The form that stands beside the other kinds. */
export const internalOneShotGenerationRequestSchema = z.strictObject({
  kind: z.literal("one_shot"),
  version,
  ...oneShotFields,
});

export const sampleGenerationRequestSchema = z.strictObject({
  kind: z.literal("sample"),
  version,
  prompt,
  durationSeconds: z.number().min(1).max(30),
  generationContext: soundGenerationContextSchema,
});

/** Doesn't say whether the loop stays within 30 seconds: `deriveLoopGenerationTiming` does. */
export const loopGenerationRequestSchema = z.strictObject({
  kind: z.literal("loop"),
  version,
  prompt,
  bars: soundGenerationLoopBarsSchema,
  generationContext: soundGenerationContextSchema,
});

export const audioTrackGenerationRequestSchema = z.discriminatedUnion("kind", [
  sampleGenerationRequestSchema,
  loopGenerationRequestSchema,
]);

export const soundGenerationRequestSchema = z.discriminatedUnion("kind", [
  internalOneShotGenerationRequestSchema,
  sampleGenerationRequestSchema,
  loopGenerationRequestSchema,
]);

export type OneShotGenerationRequest = z.infer<typeof oneShotGenerationRequestSchema>;
type PublicOneShotGenerationRequest = z.infer<typeof publicOneShotGenerationRequestSchema>;
export type AudioTrackGenerationRequest = z.infer<typeof audioTrackGenerationRequestSchema>;
export type SoundGenerationRequest = z.infer<typeof soundGenerationRequestSchema>;

export function buildOneShotGenerationRequest(request: PublicOneShotGenerationRequest): OneShotGenerationRequest {
  return oneShotGenerationRequestSchema.parse({ ...request, version: SOUND_GENERATION_REQUEST_VERSION });
}
