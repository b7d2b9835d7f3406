import { z } from "zod";
import { textLength } from "../textLength.ts";

export const soundGenerationMeterSchema = z.strictObject({
  numerator: z.int().min(1).max(32),
  denominator: z.literal([1, 2, 4, 8, 16, 32]),
});

/** Where in the music a generated sample or loop has to fit. */
export const soundGenerationContextSchema = z.strictObject({
  tempoBpm: z.number().positive().max(999),
  meter: soundGenerationMeterSchema,
  /** Free text, such as "A minor". */
  key: z
    .string()
    .trim()
    .check(...textLength(1, 64))
    .optional(),
});

export type SoundGenerationContext = z.infer<typeof soundGenerationContextSchema>;
