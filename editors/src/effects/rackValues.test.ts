/*
 * Checks the rack's number handling without a page: ranges and converters from the catalogue, the
 * texts for values, the positions of choices, and typed entry. The control tests record callbacks
 * in one list, so the order within a gesture counts as well as the positions.
 */
import { expect, test, vi } from "vitest";
import {
  formatDecibels,
  formatDelayTime,
  formatDynamicsTime,
  formatRatio,
  formatSeconds,
  formatTimeMs,
} from "./formatRackValue.ts";
import {
  distortionCurveName,
  filterModeFromPosition,
  filterModePosition,
  noteDivisionPosition,
} from "./rackChoices.ts";
import { withExactEntry, withSpecEntry } from "./rackControl.ts";
import { getRackNumericSpec, positionToValue, RACK_NUMERIC_SPECS } from "./rackNumericSpecs.ts";

test("every control reaches both ends of its range, and its default lies between them", () => {
  // One entry per parameter key, so a new stepped field or another route changes this count.
  expect(RACK_NUMERIC_SPECS.size).toBe(42);
  for (const [key, { min, max, defaultValue, toUiValue, fromUiValue }] of RACK_NUMERIC_SPECS) {
    const at = fromUiValue ?? ((position: number) => positionToValue(position, min, max));
    expect([key, at(0), at(1)]).toEqual([key, expect.closeTo(min), expect.closeTo(max)]);
    expect(defaultValue).toSatisfy((value: number) => value >= min && value <= max);
    // Only specs with their own converter make the round trip. Tone rounds to whole hertz, hence
    // the tolerance.
    for (const position of toUiValue ? [0, 0.25, 0.8, 1] : []) {
      expect(toUiValue!(at(position))).toBeCloseTo(position, 3);
    }
  }
  // A rule without a step gets no entry.
  expect(() => getRackNumericSpec("effect.delay.timeMode")).toThrow('No rack numeric spec for "effect.delay.timeMode"');
});

test("values are read as musicians write them", () => {
  expect([-18, 2.5, 0.04, 9.96, -0.04, -0.06].map(formatDecibels)).toEqual([
    ...["-18 dB", "+2.5 dB", "0 dB", "+10 dB", "0 dB", "-0.1 dB"],
  ]);
  // 999.6 stays in milliseconds though it rounds to 1000: the unit is chosen before rounding.
  expect([1000, 999.6].map(formatTimeMs)).toEqual(["1.00 s", "1000 ms"]);
  expect([0.5, 2.8].map(formatSeconds)).toEqual(["0.500 s", "2.80 s"]);
  expect([3, 12].map(formatRatio)).toEqual(["3.0:1", "12:1"]);
  expect([0.005, 0.03, 1.2].map(formatDynamicsTime)).toEqual(["5.0 ms", "30 ms", "1.20 s"]);
  expect([0.25, 1.5].map(formatDelayTime)).toEqual(["250 ms", "1.50 s"]);
});

test("choices have their places, and unknown ones a sensible one", () => {
  // With four modes, 0.4 gives 1.2 and rounds to index 1; 0.5 gives 1.5 and rounds up to 2.
  expect([0, 0.4, 0.5, 1].map(filterModeFromPosition)).toEqual(["lowpass", "highpass", "bandpass", "notch"]);
  expect(filterModePosition("other" as never)).toBe(0);
  expect([0, 1.6, 9].map(distortionCurveName)).toEqual(["Soft", "Hard", "Diode"]);
  // "1/3" isn't in the list and undefined takes the default, so both land on the quarter at 2.
  expect(["1/16T", "1/3", undefined].map((division) => noteDivisionPosition(division))).toEqual([12, 2, 2]);
});

test("a typed value and a reset are one gesture each", () => {
  const calls: string[] = [];
  const log = (name: string) => vi.fn((position: number) => void calls.push(`${name} ${position}`));
  const dragged = { label: "Ratio", value: 0.5, valueLabel: "", onChange: log("change"), onDragEnd: log("end") };
  const control = withSpecEntry({ ...dragged, onDragStart: log("start"), paramKey: "effect.eq.lowDb" });
  expect(control).toMatchObject({
    numericValue: 0,
    numericMin: -24,
    numericMax: 24,
    numericStep: 0.1,
    defaultValue: 0.5,
  });
  // From -24 to 24, 12 stands at 36 / 48 = 0.75.
  control.onExactValue?.(12);
  control.onReset?.();
  expect(calls).toEqual(["start 0.75", "change 0.75", "end 0.75", "start 0.5", "change 0.5", "end 0.5"]);

  const division = withExactEntry(dragged, { value: 7, min: 0, max: 12, step: 1, defaultValue: 3 });
  // The division's own 7 survives, because an existing `numericValue` wins over the spec of the
  // key.
  expect(withSpecEntry({ ...division, paramKey: "effect.delay.timeSeconds" })).toMatchObject({ numericValue: 7 });
  expect(withSpecEntry(dragged)).toBe(dragged);
});
