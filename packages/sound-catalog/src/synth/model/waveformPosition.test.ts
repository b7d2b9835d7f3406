/*
 * Checks the waveform positions from 0 to 3 at the places where rounding and limits decide:
 * halfway points, the edges of the magnet and of the snap, and unusable input.
 */
import { expect, test } from "vitest";
import {
  clampWaveformPosition,
  magnetizeAndSnapWaveformPosition,
  magnetizeWaveformPosition,
  nearestSynthWaveform,
  snapWaveformPosition,
  waveformPositionFromLegacyWaveform,
} from "./waveformPosition.ts";

test("a position is limited to the four waveforms, and the fallback is taken as it is", () => {
  expect([-0.5, 1.3, 3.7].map((position) => clampWaveformPosition(position))).toEqual([0, 1.3, 3]);
  // Infinity counts as unusable and is not limited to 3. The fallback 5 comes back although it
  // lies outside the range.
  for (const unusable of [Number.NaN, Number.POSITIVE_INFINITY, "2", null]) {
    expect(clampWaveformPosition(unusable, 5)).toBe(5);
  }
});

test.each([
  [Number.NaN, "sine"],
  [-1, "sine"],
  [0.5, "sine"],
  [0.51, "triangle"],
  [1.5, "triangle"],
  [2.5, "saw"],
  [2.51, "square"],
  [7, "square"],
])("the waveform nearest to %d is %s", (position, waveform) => {
  expect(nearestSynthWaveform(position)).toBe(waveform);
});

test.each([
  [0, 0],
  [1.05, 1.0226],
  [1.2, 1.1866],
  [1.25, 1.25],
  [2.9, 2.9362],
  [3.5, 3],
])("the magnet pulls %d to %d", (position, pulled) => {
  // At 1.05 the distance is 0.05, the pull (1 - 0.05 / 0.24) ** 1.35 * 0.75 is about 0.547, and
  // the position moves to about 1.0226. At 1.25 the distance exceeds 0.24, so nothing moves.
  expect(magnetizeWaveformPosition(position)).toBeCloseTo(pulled, 4);
});

test("a position snaps within the tolerance, also where doubles overshoot it", () => {
  expect([0.88, 1.12, 1.13, 2.5].map((position) => snapWaveformPosition(position))).toEqual([1, 1, 1.13, 2.5]);
  // Both 0 and 1 are within this tolerance; the search runs upwards, so the lower one wins.
  expect(snapWaveformPosition(0.5, 0.5)).toBe(0);
  // Alone, 1.13 is too far away to snap. The magnet first brings it to about 1.096, which is
  // within 0.12.
  expect(magnetizeAndSnapWaveformPosition(1.13)).toBe(1);
});

test("only the four waveform names have a position", () => {
  expect(["sine", "triangle", "saw", "square"].map(waveformPositionFromLegacyWaveform)).toEqual([0, 1, 2, 3]);
  // Every object inherits toString, so a lookup that doesn't ask for own keys would find a
  // function here.
  expect(waveformPositionFromLegacyWaveform("toString")).toBeUndefined();
});
