/*
 * Checks that text limits count UTF-16 units, in which the emoji used here takes two. Each listed
 * field is tested through its own schema, taken from the `shape` of the object, so no complete
 * records are needed.
 */
import { expect, test } from "vitest";
import type { z } from "zod";
import {
  generatedAssetNormalizationV1Schema,
  generatedAssetProvenanceSourceSchema,
  generatedAssetProvenanceV1Schema,
} from "./assetProvenance.ts";
import { soundGenerationHttpSuccessSchema } from "./generationAnswer.ts";
import { AUDIO_TRACK_SOUND_GENERATION_MAX_ENCODED_AUDIO_BASE64_CHARS } from "./generationBounds.ts";
import { soundGenerationContextSchema } from "./generationContext.ts";
import { soundGenerationErrorSchema } from "./generationError.ts";

/**
 * Each pair holds a schema and the greatest length of its text fields. The lengths have to be
 * even, because the test fills them with two-unit emoji.
 */
const limits: [{ readonly shape: Readonly<Record<string, z.ZodType>> }, Record<string, number>][] = [
  [generatedAssetNormalizationV1Schema, { profileId: 128, profileVersion: 64, sourceMediaType: 128 }],
  [generatedAssetProvenanceV1Schema, { prompt: 4000, provider: 128, model: 256 }],
  [generatedAssetProvenanceSourceSchema, { projectId: 128, assetId: 128 }],
  [soundGenerationContextSchema, { key: 64 }],
  [soundGenerationErrorSchema, { message: 1000 }],
  [
    soundGenerationHttpSuccessSchema,
    { provider: 128, model: 256, encodedAudioBase64: AUDIO_TRACK_SOUND_GENERATION_MAX_ENCODED_AUDIO_BASE64_CHARS },
  ],
];

// As everywhere else in the system: a text that passes here must not be refused further on.
test("an emoji counts as two characters in every text of a generated sound", () => {
  for (const [{ shape }, fields] of limits) {
    for (const [field, max] of Object.entries(fields)) {
      const accepts = (text: string) => shape[field].safeParse(text).success;
      // For the limit of 64, 32 emoji fill it exactly and pass, while 33 make 66 units and fail.
      // Empty text has to fail as well. The field name is passed along so that a failure says
      // which field it was.
      expect([accepts("🎵".repeat(max / 2)), accepts("🎵".repeat(max / 2 + 1)), accepts("")], field).toEqual([
        true,
        false,
        false,
      ]);
    }
  }
});
