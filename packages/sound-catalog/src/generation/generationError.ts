import { z } from "zod";
import { textLength } from "../textLength.ts";

export const SOUND_GENERATION_ERROR_CODES = [
  "AUTH_REQUIRED",
  "PROJECT_FORBIDDEN",
  "RATE_LIMITED",
  "PROVIDER_QUOTA_EXCEEDED",
  "PROVIDER_UNCONFIGURED",
  "CONTENT_REJECTED",
  "PROVIDER_TIMEOUT",
  "PROVIDER_UNAVAILABLE",
  "INVALID_PROVIDER_OUTPUT",
  "CANCELLED",
  "INTERNAL",
] as const;

export const soundGenerationErrorSchema = z.strictObject({
  code: z.enum(SOUND_GENERATION_ERROR_CODES),
  message: z.string().check(...textLength(1, 1000)),
  /** Whether the same request may succeed later. */
  retryable: z.boolean(),
  retryAfterMs: z.int().min(0).optional(),
});

export type SoundGenerationError = z.infer<typeof soundGenerationErrorSchema>;

/** The body of an answer whose HTTP status is no success. */
export const soundGenerationFailureEnvelopeSchema = z.strictObject({
  status: z.literal("failure"),
  error: soundGenerationErrorSchema,
});
