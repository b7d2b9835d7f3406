import type { ProjectOperation } from "../operationForms.ts";
import { LANE_CONTENT } from "../recordFields/laneFields.ts";
import type { AutomationLaneRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";

/** What operations can change of a lane that is there. */
const CHANGEABLE: ReadonlySet<keyof AutomationLaneRecord> = new Set(["points", "enabled"]);

/** The operations that take a lane back from `after` to `before`, either of which may not exist. */
export function buildLaneRestoreOps(
  laneId: string,
  before: AutomationLaneRecord | undefined,
  after: AutomationLaneRecord | undefined,
): ProjectOperation[] {
  const deletion: ProjectOperation = { type: "automation.lane.delete", laneId };
  if (!before) return after ? [deletion] : [];
  const creation: ProjectOperation = { type: "automation.lane.create", lane: before };
  if (!after) return [creation];
  const mustBeReplaced = LANE_CONTENT.some(
    (field) => !CHANGEABLE.has(field) && !valuesEqual(before[field], after[field]),
  );
  if (mustBeReplaced) return [deletion, creation];

  const { points, enabled = true } = before;
  return [
    ...(valuesEqual(points, after.points) ? [] : [{ type: "automation.points.replace", laneId, points } as const]),
    ...(enabled === (after.enabled ?? true) ? [] : [{ type: "automation.lane.setEnabled", laneId, enabled } as const]),
  ];
}
