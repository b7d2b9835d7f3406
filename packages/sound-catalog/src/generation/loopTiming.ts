import { z } from "zod";
import { SOUND_GENERATION_BOUNDS } from "./generationBounds.ts";
import { soundGenerationContextSchema } from "./generationContext.ts";

/** In hertz. Generated audio is brought to this rate, and loops are counted in its frames. */
export const SOUND_GENERATION_TARGET_SAMPLE_RATE = 48000;

export const SOUND_GENERATION_LOOP_BARS = [1, 2, 4, 8] as const;

// The description is for the agent, who fills this in.
export const soundGenerationLoopBarsSchema = z
  .int()
  .refine((bars) => SOUND_GENERATION_LOOP_BARS.some((allowed) => allowed === bars), "bars must be 1, 2, 4, or 8")
  .describe("Loop length in bars. Allowed values: 1, 2, 4, or 8.");

const loopTimingInputSchema = z.strictObject({
  bars: soundGenerationLoopBarsSchema,
  context: soundGenerationContextSchema,
});

interface LoopGenerationTiming {
  readonly quarterNoteBeatsPerBar: number;
  /** A whole number of frames, so it may differ from the bars' length by less than one. */
  readonly durationSeconds: number;
  readonly targetFrameCount: number;
}

/** How long a loop has to be. Throws a ZodError for wrong input and a RangeError for a loop that is too long. */
export function deriveLoopGenerationTiming(input: z.input<typeof loopTimingInputSchema>): LoopGenerationTiming {
  const { bars, context } = loopTimingInputSchema.parse(input);
  const quarterNoteBeatsPerBar = (context.meter.numerator * 4) / context.meter.denominator;
  const seconds = (bars * quarterNoteBeatsPerBar * 60) / context.tempoBpm;
  if (seconds > SOUND_GENERATION_BOUNDS.loop.maxDurationSeconds) {
    throw new RangeError("Loop generation duration must be positive and no greater than 30 seconds");
  }
  const targetFrameCount = Math.round(seconds * SOUND_GENERATION_TARGET_SAMPLE_RATE);
  return {
    quarterNoteBeatsPerBar,
    durationSeconds: targetFrameCount / SOUND_GENERATION_TARGET_SAMPLE_RATE,
    targetFrameCount,
  };
}
