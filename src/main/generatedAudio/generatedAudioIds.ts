import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";

const GENERATED_AUDIO_CLIENT_OP_ID_PREFIX = "generated-audio:";
const MAX_CLIENT_OP_ID_LENGTH = 256;
const GENERATED_AUDIO_MAX_INVOCATION_ID_LENGTH = MAX_CLIENT_OP_ID_LENGTH - GENERATED_AUDIO_CLIENT_OP_ID_PREFIX.length;

/** Of the agent's tool call that asks for a sound. */
export const generatedAudioInvocationIdSchema = z
  .string()
  .check(...textLength(1, GENERATED_AUDIO_MAX_INVOCATION_ID_LENGTH));

/** The store applies one mutation for each, so a tool call changes the project once at most. */
export function generatedAudioClientOpId(invocationId: string): string {
  return GENERATED_AUDIO_CLIENT_OP_ID_PREFIX + generatedAudioInvocationIdSchema.parse(invocationId);
}

/** The agent's step that the edit belongs to. */
export const generatedAudioRunBindingSchema = z.strictObject({
  runId: z.string().check(...textLength(1, 256)),
  stepId: z.string().check(...textLength(1, 256)),
});
