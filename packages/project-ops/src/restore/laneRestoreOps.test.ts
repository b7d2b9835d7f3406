/*
 * Compares the whole list of operations for one volume lane in several pairs of states, so the
 * order of the operations counts too.
 */
import { expect, it } from "vitest";
import type { AutomationLaneRecord } from "../records.ts";
import { testLane } from "../testing/lane.ts";
import { uuid } from "../testing/project.ts";
import { buildLaneRestoreOps } from "./laneRestoreOps.ts";

const lane = testLane("volume", { kind: "track", trackId: uuid("a", 1), param: "volume" }, 0);
const laneId = lane.id;

// Each row holds its name, the state to get back to, the present state and the operations
// expected. In the first, nothing was there before, so the lane is deleted. A new target can't be
// written to a lane that stands, which is why deletion comes before creation under the same id.
it.each<[string, AutomationLaneRecord | undefined, AutomationLaneRecord | undefined, unknown[]]>([
  ["deletes a new one", undefined, lane, [{ type: "automation.lane.delete", laneId }]],
  ["brings back a deleted one", lane, undefined, [{ type: "automation.lane.create", lane }]],
  ["takes an absent switch for on", lane, { ...lane, enabled: true }, []],
  [
    "replaces one with another target",
    lane,
    testLane("volume", { kind: "track", trackId: uuid("a", 1), param: "pan" }, 0),
    [
      { type: "automation.lane.delete", laneId },
      { type: "automation.lane.create", lane },
    ],
  ],
  [
    "writes points before the switch",
    lane,
    { ...lane, points: [], enabled: false },
    [
      { type: "automation.points.replace", laneId, points: lane.points },
      { type: "automation.lane.setEnabled", laneId, enabled: true },
    ],
  ],
])("restoring a lane %s", (_, before, after, operations) => {
  expect(buildLaneRestoreOps(laneId, before, after)).toEqual(operations);
});
