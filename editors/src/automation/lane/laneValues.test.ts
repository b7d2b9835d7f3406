/*
 * Follows a lane's value through the functions that use it: sampled between points, turned into a
 * height and back, written as text, carried over to another target, drawn as a curve and dragged.
 * Heights rest on the default lane of 56 px with 6 px free at each end, so y runs from 6 at the
 * maximum to 50 at the minimum, with 28 in the middle. The cases share a few targets, and `laneOf`
 * builds lanes from short tuples.
 */
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { type AutomationPoint, type AutomationTarget, lookupParamSpec } from "@corvane/sound-catalog";
import { describe, expect, test } from "vitest";
import { remapAutomationPoints } from "../remapAutomationPoints.ts";
import { sampleAutomationValue } from "../sampleAutomationValue.ts";
import { formatAutomationValue } from "./formatAutomationValue.ts";
import { automationLaneYToValue, automationValueToLaneY, FALLBACK_LANE_SPEC } from "./laneScale.ts";
import { type LaneView, laneCurve, pointAtPlace } from "./laneView.ts";
import { movePoint } from "./movedPoint.ts";

const trackId = "t1";
const effect = (effectInstanceId: string, param: string): AutomationTarget => ({
  kind: "effectInstance",
  trackId,
  effectInstanceId,
  param,
});
const volume: AutomationTarget = { kind: "track", trackId, param: "volume" };
const pan: AutomationTarget = { kind: "track", trackId, param: "pan" };
const cutoff = effect("filter", "cutoffHz");

/**
 * Points stay in the order in which they are given, so that a case can pass them unsorted. A curve
 * that is left out leaves no `curveToNext` key behind.
 */
function laneOf(target: AutomationTarget, ...points: [beat: number, value: number, curve?: "step"][]) {
  const toPoint = ([timeBeats, value, curveToNext]: (typeof points)[0]): AutomationPoint => ({
    timeBeats,
    value,
    ...(curveToNext && { curveToNext }),
  });
  return { ...testLane("l", target), points: points.map(toPoint) };
}

describe("a lane's value", () => {
  // Each object maps beats to expected values. Between 100 Hz at beat 0 and 10 000 Hz at beat 2,
  // beat 1 has the geometric mean, 1000, and not 5050.
  test.each([
    ["rises evenly", laneOf(pan, [4, 1], [0, 0]), { [-1]: 0, 1: 0.25, 9: 1 }],
    ["jumps at the next point after a step", laneOf(pan, [0, 0, "step"], [4, 1]), { 3.99: 0, 4: 1 }],
    ["rises by pitch where it is a frequency", laneOf(cutoff, [0, 100], [2, 10_000]), { 1: 1000 }],
    ["jumps where two points share a beat", laneOf(pan, [0, 0], [2, 0], [2, 1], [4, 1]), { 2: 0, 2.01: 1 }],
    ["is the first of two points alone at a beat", laneOf(pan, [2, 0.5], [2, 1]), { 2: 0.5 }],
    ["is the parameter's own without points", laneOf(cutoff), { 1: 20_000 }],
  ])("%s", (_, lane, values) => {
    // Object keys are strings, even `[-1]`, so each beat is turned back into a number.
    for (const [beat, value] of Object.entries(values)) {
      expect(sampleAutomationValue(lane, Number(beat))).toBeCloseTo(value);
    }
  });
});

// A height of 28 is position 0.5. For the cutoff that is √(20 · 20 000) ≈ 632 Hz, for the
// controller 127 · 10^−1.5 ≈ 4, which is 30 dB below full on a scale of 60 dB.
test.each([
  [volume, 0, 6 + 44 * 0.15],
  [volume, -80, 50],
  [cutoff, 20 * Math.sqrt(1000), 28],
  [{ kind: "midi", trackId, controller: 7 } as const, 127 * 10 ** -1.5, 28],
  [effect("eq", "lowDb"), 0, 28],
])("%j is %d at the height of %d px", (target, value, y) => {
  const spec = lookupParamSpec(target) ?? FALLBACK_LANE_SPEC;
  expect(automationValueToLaneY(target, value, spec)).toBeCloseTo(y);
  // −80 dB lies below the fader's range: it is drawn at the bottom and comes back as the minimum.
  expect(automationLaneYToValue(target, y, spec)).toBeCloseTo(Math.max(value, spec.min));
  // Above and below the lane, the value stops at the ends of its range.
  expect([-20, 99].map((outside) => automationLaneYToValue(target, outside, spec))).toEqual([
    expect.closeTo(spec.max),
    expect.closeTo(spec.min),
  ]);
});

// −69.96 is no more than 0.05 above the fader's minimum, so it counts as silence. The last target
// has no spec and shows the plain number.
test.each([
  [volume, -69.96, "−∞ dB"],
  [volume, 1.25, "+1.3 dB"],
  [effect("eq", "lowDb"), -24, "−24.0 dB"],
  [cutoff, 2000, "2.00 kHz"],
  [cutoff, 440, "440 Hz"],
  [cutoff, 5, "5.00 Hz"],
  [effect("reverb", "unknown"), 0.5, "0.50"],
])("%j at %d reads %s", (target, value, text) => {
  expect(formatAutomationValue({ target }, value)).toBe(text);
});

test("points keep their height when their lane moves something else", () => {
  const remap = (from: AutomationTarget, value: number, to: AutomationTarget) =>
    remapAutomationPoints([{ timeBeats: 2, value }], { target: from }, { target: to });
  // 0 dB sits at 0.85 of the fader's height, and pan runs from −1 to 1: −1 + 0.85 · 2 = 0.7.
  expect(remap(volume, 0, pan)).toEqual([{ timeBeats: 2, value: expect.closeTo(0.7) }]);
  expect(remap(effect("delay", "timeMode"), 1, pan)).toEqual([{ timeBeats: 2, value: 1, curveToNext: "linear" }]);
  expect(remap(pan, 1, effect("delay", "timeMode"))).toMatchObject([{ value: 1, curveToNext: "step" }]);
  expect(() => remap(pan, 1, effect("delay", "unknown"))).toThrow("Cannot automate unsupported target");
});

/**
 * 400 px at 100 px per beat show the beats 4 to 8.
 */
const view: LaneView = {
  target: pan,
  spec: lookupParamSpec(pan)!,
  width: 400,
  pixelsPerBeat: 100,
  scrollX: 4,
  snapBeats: 1,
};

test("a point lands on the grid, and never before the start", () => {
  // 260 px is beat 4 + 2.6 = 6.6, which snaps to 7.
  expect(pointAtPlace(view, 260, 0)).toEqual({ timeBeats: 7, value: 1 });
  expect(pointAtPlace({ ...view, snapBeats: 0 }, 260, 28)).toEqual({ timeBeats: 6.6, value: 0 });
  // −900 px would be beat −5.
  expect(pointAtPlace(view, -900, 28).timeBeats).toBe(0);
});

test("the curve passes through points beside the grid, and jumps where it should", () => {
  const lane = laneOf(pan, [5, -1], [5.5, 1, "step"], [7, -1]);
  const curve = laneCurve(view, lane.points, (beat) => sampleAutomationValue(lane, beat));
  // Beat 5.5 lies between the whole beats of the grid and is drawn only because it has a point.
  expect(curve).toContain("150.00,6.00");
  // The step holds its value until just before beat 7, so the curve needs two places 0.01 px apart
  // to fall upright.
  expect(curve).toEqual(expect.arrayContaining(["299.99,6.00", "300.00,50.00", "400.00,50.00"]));
  expect(laneCurve(view, [], () => 0)).toEqual([]);
  const jump = laneOf(pan, [4, 1], [4, -1]);
  expect(laneCurve(view, jump.points, (beat) => sampleAutomationValue(jump, beat))).toContain("0.01,50.00");
});

test("a moved point leaves those alone that others have changed meanwhile", () => {
  const from = { timeBeats: 2, value: 0.5, curveToNext: "step" } as const;
  const moved = { from, to: { timeBeats: 3, value: 0 } };
  const added = { timeBeats: 1, value: 1 };
  // The copy `{ ...from }` shows that a point is found by its beat and value, not by identity.
  // `to` has no curve, so the old one stays.
  expect(movePoint([added, { ...from }], moved)).toEqual([added, { timeBeats: 3, value: 0, curveToNext: "step" }]);
  expect(movePoint([added, { ...from, value: 0.6 }], moved)).toBeNull();
});
