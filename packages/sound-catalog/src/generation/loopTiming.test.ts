/*
 * Tests the step from bars, tempo and meter to an exact frame count at 48000 hertz, and the two
 * sorts of refusal: a `RangeError` for a loop that is too long and a `ZodError` for bad input.
 */
import { expect, test } from "vitest";
import { ZodError } from "zod";
import type { SoundGenerationContext } from "./generationContext.ts";
import { deriveLoopGenerationTiming } from "./loopTiming.ts";

/**
 * The cast lets the tests pass denominators that the type forbids, such as 3.
 */
const context = (tempoBpm: number, numerator: number, denominator: number) =>
  ({ tempoBpm, meter: { numerator, denominator } }) as SoundGenerationContext;

test.each([
  { bars: 8, context: context(64, 4, 4), quarterNoteBeatsPerBar: 4, targetFrameCount: 1440000 },
  { bars: 1, context: context(120, 7, 8), quarterNoteBeatsPerBar: 3.5, targetFrameCount: 84000 },
  { bars: 1, context: context(130, 4, 4), quarterNoteBeatsPerBar: 4, targetFrameCount: 88615 },
  { bars: 1, context: context(999, 1, 32), quarterNoteBeatsPerBar: 0.125, targetFrameCount: 360 },
])("a loop lasts a whole number of frames: $targetFrameCount", ({ bars, context, ...timing }) => {
  expect(deriveLoopGenerationTiming({ bars, context })).toEqual({
    ...timing,
    durationSeconds: timing.targetFrameCount / 48000,
  });
});

test("a loop of more than 30 seconds, or one that no meter or number of bars gives, is refused", () => {
  // At 63 bpm the eight bars take about 30.48 seconds.
  expect(() => deriveLoopGenerationTiming({ bars: 8, context: context(63, 4, 4) })).toThrow(
    new RangeError("Loop generation duration must be positive and no greater than 30 seconds"),
  );
  expect(() => deriveLoopGenerationTiming({ bars: 3, context: context(120, 4, 4) })).toThrow(
    "bars must be 1, 2, 4, or 8",
  );
  expect(() => deriveLoopGenerationTiming({ bars: 1.5, context: context(120, 4, 4) })).toThrow("expected int");
  for (const wrong of [context(0, 4, 4), context(1000, 4, 4), context(120, 33, 4), context(120, 4, 3)]) {
    expect(() => deriveLoopGenerationTiming({ bars: 1, context: wrong })).toThrow(ZodError);
  }
});
