import type { ProjectOperation } from "../operationForms.ts";
import type { AutomationLaneRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";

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
  if (!valuesEqual(before.target, after.target)) return [deletion, creation];

  const { points, enabled = true } = before;
  return [
    ...(valuesEqual(points, after.points) ? [] : [{ type: "automation.points.replace", laneId, points } as const]),
    ...(enabled === (after.enabled ?? true) ? [] : [{ type: "automation.lane.setEnabled", laneId, enabled } as const]),
  ];
}
