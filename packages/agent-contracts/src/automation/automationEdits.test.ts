/*
 * Runs whole inputs through the schema for automation edits and pins three outcomes: what passes
 * unchanged, what passes with unknown fields removed, and what is refused. The refusals are
 * compared as short texts of path and reason, so a case fails as well when the right input is
 * refused for another reason.
 */
import { expect, it } from "vitest";
import { editAutomationInputSchema } from "./automationEdits.ts";

const point = { timeBeats: 0, value: 1 };
const lane = { id: "l1", trackId: "t1", target: { kind: "track", trackId: "t1", param: "volume" }, points: [point] };

it("edits several lanes and tracks in one call", () => {
  // Has each of the eight operations at least once, some at their limits: a lane may be emptied or
  // given 512 points. A patch may hold the time -4, which the refusals below show to be too small
  // for an added point.
  const operations = [
    { op: "create_lane", lane },
    { op: "delete_lane", laneId: "l2" },
    { op: "set_enabled", laneId: "l1", enabled: false },
    { op: "set_mode", trackId: "t2", mode: "write" },
    { op: "add_point", laneId: "l1", point: { ...point, timeBeats: 1048576, curveToNext: "step" } },
    { op: "move_point", laneId: "l1", timeBeats: 0, patch: { timeBeats: -4 } },
    { op: "move_point", laneId: "l1", timeBeats: 0, patch: { curveToNext: "step" } },
    { op: "delete_point", laneId: "l1", timeBeats: 0 },
    { op: "replace_points", laneId: "l1", points: [] },
    { op: "replace_points", laneId: "l1", points: Array(512).fill(point) },
  ];
  expect(editAutomationInputSchema.parse({ operations })).toEqual({ operations });
});

it("drops what a lane or a point doesn't know, but refuses what an operation doesn't", () => {
  const open = { op: "create_lane", lane: { ...lane, color: 1, points: [{ ...point, id: "p1" }] } };
  expect(editAutomationInputSchema.parse({ operations: [open] })).toEqual({
    operations: [{ op: "create_lane", lane }],
  });
});

it.each([
  [{ op: "add_point", laneId: "l1", point, trackId: "t1" }, ": unrecognized_keys"],
  [{ op: "add_point", laneId: "l1", point: { ...point, timeBeats: -4 } }, ".point.timeBeats: too_small"],
  [{ op: "add_point", laneId: "l1", point: { ...point, curveToNext: "smooth" } }, ".point.curveToNext: invalid_value"],
  [{ op: "set_mode", trackId: "t1", mode: "record" }, ".mode: invalid_value"],
  [
    { op: "move_point", laneId: "l1", timeBeats: 0, patch: {} },
    ".patch: move_point.patch must include at least one field",
  ],
  [{ op: "replace_points", laneId: "l1", points: Array(513).fill(point) }, ".points: too_big"],
  [
    { op: "create_lane", lane: { ...lane, target: { kind: "master", param: "gain" } } },
    ".lane.trackId: master automation lanes require trackId null",
  ],
  [{ op: "retarget_lane", laneId: "l1" }, ".op: invalid_union"],
])("refuses %j", (operation, issue) => {
  // Each case is sent alone, so its path starts with "operations.0" and the table holds only what
  // follows.
  const issues = editAutomationInputSchema.safeParse({ operations: [operation] }).error?.issues ?? [];
  // Refinements of the schemas share the code "custom", so only their message tells them apart.
  const texts = issues.map(({ code, path, message }) => `${path.join(".")}: ${code === "custom" ? message : code}`);
  expect(texts).toEqual([`operations.0${issue}`]);
});
