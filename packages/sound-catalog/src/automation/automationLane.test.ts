/*
 * Checks lanes at two levels: their form through the schemas, and the fit of points to target
 * through the two parse functions. The cases spread one change over a valid master or midi lane,
 * so a reported issue can be traced to that change. Form errors are compared by path, while the
 * errors thrown for order, range and target are compared by their exact message.
 */
import { describe, expect, test } from "vitest";
import { ZodError } from "zod";
import {
  automationLaneSchema,
  automationLanesSchema,
  parseAutomatableLane,
  parseAutomationLane,
} from "./automationLane.ts";

const point = (timeBeats: number, value = 0) => ({ timeBeats, value });
const master = { id: "l1", trackId: null, target: { kind: "master", param: "gain" }, points: [point(0, 6)] };
const midi = { id: "l2", trackId: "t1", target: { kind: "midi", trackId: "t1", controller: 7 }, points: [] };

/**
 * Undefined for an accepted lane, else pairs of a dotted path and a message, such as
 * "points.0.timeBeats".
 */
const issues = (lane: unknown) =>
  automationLaneSchema.safeParse(lane).error?.issues.map(({ path, message }) => [path.join("."), message]);

describe("a lane's form", () => {
  test.each([
    [{ ...master, trackId: "t1" }, "master automation lanes require trackId null"],
    [{ ...midi, trackId: null }, "non-master automation lanes require trackId"],
    [{ ...midi, trackId: "t2" }, "midi automation lane trackId must match target.trackId"],
  ])("%j belongs to the wrong track", (lane, message) => {
    expect(issues(lane)).toEqual([["trackId", message]]);
    // A field that is wrong in itself is reported alone.
    expect(issues({ ...lane, points: [point(-0.5)] })).toEqual([["points.0.timeBeats", expect.any(String)]]);
  });

  // Where there is a limit, the case lies just beyond it: 129 characters for 128, 513 points for
  // 512, half a beat past 2 ** 20.
  test.each([
    ["id", { id: "" }],
    ["id", { id: "_a" }],
    ["id", { id: "a".repeat(129) }],
    ["trackId", { trackId: undefined }],
    ["points", { points: Array.from({ length: 513 }, (_, beat) => point(beat)) }],
    ["points.0.timeBeats", { points: [point(1048576.5)] }],
    ["points.0.value", { points: [point(0, Number.POSITIVE_INFINITY)] }],
    ["points.0.curveToNext", { points: [{ ...point(0), curveToNext: "log" }] }],
  ])("%s is checked in %j", (path, change) => {
    // Only the path is fixed, since the wording of these messages is zod's own. Comparing the
    // whole list also shows that nothing else was reported.
    expect(issues({ ...master, ...change })).toEqual([[path, expect.any(String)]]);
  });

  test("a project holds 256 lanes at most", () => {
    // The same lane repeated, so this also shows that the list doesn't ask for unique ids.
    expect(automationLanesSchema.safeParse(Array(256).fill(master)).success).toBe(true);
    expect(automationLanesSchema.safeParse(Array(257).fill(master)).success).toBe(false);
  });
});

test("a lane at its limits comes back without the fields that it doesn't have", () => {
  // Beats run 0, 0, 1, 1 and so on up to 255 at index 510, then jump to the last beat allowed. The
  // pairs show that two points may share a beat.
  const points = Array.from({ length: 512 }, (_, index) => point(index < 511 ? Math.floor(index / 2) : 1048576, -70));
  const lane = { ...master, id: "a".repeat(128), points };
  // The colour and the target's trackId are unknown to a master lane, and the schema drops them
  // without an error.
  const parsed = parseAutomatableLane({ ...lane, color: 1, target: { ...lane.target, trackId: "t1" } }, {});
  expect(parsed).toEqual(lane);
});

test("points have to be in order and within the target's range", () => {
  for (const parse of [parseAutomationLane, parseAutomatableLane]) {
    expect(() => parse({ ...master, points: [point(2), point(1)] }, {})).toThrow(
      new Error("automation lane points must be sorted by non-decreasing timeBeats"),
    );
    expect(() => parse({ ...master, points: [point(0, 6.5)] }, {})).toThrow(
      new Error("automation lane point values are out of ParamSpec bounds"),
    );
    // A negative beat already fails the schema, so the order and the range are never looked at.
    expect(() => parse({ ...master, points: [point(-1)] }, {})).toThrow(ZodError);
  }
});

test("a target that can't be automated is refused even without points", () => {
  // With no points there is no value that could be out of range, so the target alone causes the
  // refusal.
  const lane = { ...midi, target: { kind: "effect", trackId: "t1", slot: 0, param: "cutoffHz" } };
  expect(parseAutomatableLane(lane, { effectKind: "filter" })).toEqual(lane);
  expect(() => parseAutomatableLane(lane, {})).toThrow(
    new Error("automation target is outside the ParamSpec allowlist"),
  );
  // This parser has no message of its own for a target without a spec and reports it as values out
  // of bounds.
  expect(() => parseAutomationLane(lane, {})).toThrow(
    new Error("automation lane point values are out of ParamSpec bounds"),
  );
});
