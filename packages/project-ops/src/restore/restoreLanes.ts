import { withLastingTarget } from "../automationTargets.ts";
import type { AutomationLaneRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";
import { findAutomationLane } from "../workingSnapshot.ts";
import { buildLaneRestoreOps } from "./laneRestoreOps.ts";
import { attemptOperations, type Refusal, type Trial } from "./trial.ts";

/**
 * Takes away the lanes that are to go, and those that are to move another parameter, before the tracks change: a lane
 * keeps its effect and its device in place. Gives the latter, which come back with `restoreLanes`.
 */
export function clearLanes(
  trial: Trial,
  wanted: ReadonlyMap<string, AutomationLaneRecord | null>,
): AutomationLaneRecord[] {
  const { tracks, automationLanes = [] } = trial.snapshot;
  const going = automationLanes.filter((lane) => {
    const target = wanted.get(lane.id);
    return target === null || (target && !valuesEqual(target.target, withLastingTarget(lane, tracks).target));
  });
  attemptOperations(
    trial,
    going.map(({ id }) => ({ type: "automation.lane.delete", laneId: id })),
  );
  return going.filter(({ id }) => wanted.get(id) !== null).map((lane) => withLastingTarget(lane, tracks));
}

interface RestoredLanes {
  readonly refusals: readonly Refusal[];
  /** The cleared lanes that can neither get to their new parameter nor back to their old one. */
  readonly lostIds: readonly string[];
}

/** Gives lanes the state that is wanted of each, new ones included, once the tracks have their devices and effects. */
export function restoreLanes(
  trial: Trial,
  wanted: readonly AutomationLaneRecord[],
  cleared: readonly AutomationLaneRecord[],
): RestoredLanes {
  const refusals = wanted.flatMap((lane) => {
    const present = findAutomationLane(trial.snapshot, lane.id);
    const standing = present && withLastingTarget(present, trial.snapshot.tracks);
    const refusal = attemptOperations(trial, buildLaneRestoreOps(lane.id, lane, standing));
    return refusal ? [{ id: lane.id, reason: refusal.message }] : [];
  });
  const refusedIds = new Set(refusals.map(({ id }) => id));
  const lost = cleared.filter(
    (lane) => refusedIds.has(lane.id) && attemptOperations(trial, [{ type: "automation.lane.create", lane }]),
  );
  return { refusals, lostIds: lost.map(({ id }) => id) };
}
