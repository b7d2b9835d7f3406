/*
 * Checks both range validators at their limits, with the messages written out in full instead of
 * built from the limits they quote. Small helpers reduce a result to its fault, or to undefined
 * for an accepted range. The seconds helper leaves the absolute end unchecked unless a test asks
 * for it.
 */
import { expect, it } from "vitest";
import { validateAudioEvidenceBeatRange, validateAudioEvidenceSecondsRange } from "./range.ts";

const invalid = "Audio evidence range must be finite, nonnegative, and increasing.";
const tooLong = "Audio evidence range cannot exceed 600 seconds.";
const tooLate = "Audio evidence cannot render beyond 1800 seconds.";

function secondsFault(startSeconds: number, endSeconds: number, absoluteEnd = false) {
  const result = validateAudioEvidenceSecondsRange({ startSeconds, endSeconds }, { absoluteEnd });
  return result.ok ? undefined : result.error;
}

it("refuses ranges that are no range, too long or too late", () => {
  expect(secondsFault(-1, 5)).toEqual({ code: "AUDIO_RANGE_INVALID", message: invalid, retryable: false });
  expect(secondsFault(0, Number.POSITIVE_INFINITY)?.message).toBe(invalid);
  expect(secondsFault(0, 600)).toBeUndefined();
  // A thousandth over is far more than the rounding slack of 1e-6.
  expect(secondsFault(0, 600.001)).toEqual({ code: "AUDIO_RANGE_TOO_LONG", message: tooLong, retryable: false });
  expect(secondsFault(1200, 1800, true)).toBeUndefined();
  // At 300.5 seconds the length is fine; the end past 1800 is the fault.
  expect(secondsFault(1500, 1800.5, true)?.message).toBe(tooLate);
  expect(secondsFault(2000, 2600)).toBeUndefined();
});

it("accepts a window of the longest length from any start", () => {
  // Many tenths have no exact binary form, so start + 600 - start can exceed 600.
  for (let tenths = 0; tenths < 30_000; tenths++) {
    const start = tenths / 10;
    if (secondsFault(start, start + 600)) expect.fail(`refused from ${start}`);
  }
});

it("checks the beats of a project range before its seconds", () => {
  const fault = (startBeat: number, endBeat: number, endSeconds: number) => {
    const result = validateAudioEvidenceBeatRange({ startBeat, endBeat, startSeconds: 0, endSeconds });
    return result.ok ? undefined : result.error.message;
  };
  // The 900 seconds are too long as well, but the beats are judged first.
  expect(fault(4, 4, 900)).toBe(invalid);
  expect(fault(0, 4, 900)).toBe(tooLong);
  expect(fault(0, 4, 2)).toBeUndefined();
});
