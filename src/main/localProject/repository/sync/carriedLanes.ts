import { type BeatSpan, mergePoints, RECORDED_SPANS_METADATA_KEY, type SavedEntity } from "@corvane/agent";
import {
  type AutomationLaneRecord,
  automationTargetKey,
  type EngineProjectSnapshot,
  findAutomationLane,
  findLaneByTarget,
  findTrack,
  hasAutomationTarget,
  type ProjectOperation,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import type { WaitingEntry } from "./carriedNotes.ts";

interface WithCarriedLanes {
  readonly ops: readonly ProjectOperation[];
  /** Deleted by others, and back for the entry's points, each under its track's name. */
  readonly returned: readonly SavedEntity[];
}

/**
 * The entry's operations as they are to be applied to the project as it is now. An operation writes all points of a lane,
 * and others may have drawn in it since. They may also have automated the same as a new lane does: what was drawn in that
 * goes into theirs. `deletedHere` is what waiting entries delete.
 */
export function carryLanesOver(
  live: EngineProjectSnapshot,
  { ops, metadata }: WaitingEntry,
  deletedHere: ReadonlySet<string>,
): WithCarriedLanes {
  const byLane = Map.groupBy(ops.filter(isOfLane), laneIdOf);
  const receipt = byLane.size > 0 ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return { ops, returned: [] };
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  const [before, after] = [beforeSnapshots.automationLanes, afterSnapshots.automationLanes];
  const own = { ...before, ...after };
  // Their points have gone into lanes of others. Where these have deleted theirs since, the points are back in their own.
  const joined = Object.values(own).filter(
    (lane) => !byLane.has(lane.id) && !byLane.has(findLaneByTarget(live, lane)?.id ?? ""),
  );

  const carried = new Map<ProjectOperation, readonly ProjectOperation[]>();
  const returned: SavedEntity[] = [];
  for (const [laneId, laneOps] of byLane) {
    const written = findAutomationLane(live, laneId);
    const lane = own[laneId] ?? (written ? sameTarget(live, Object.values(own), written) : joined.shift());
    const standing = written ?? (lane && findLaneByTarget(live, lane));
    const types = new Set(laneOps.map(({ type }) => type));
    if (lane && !standing && isToReturn(live, lane, before[lane.id], types)) {
      const drawn = laneOps.findLast((op) => op.type === "automation.points.replace");
      const back = { ...lane, points: drawn?.points ?? lane.points };
      for (const op of laneOps) carried.set(op, []);
      carried.set(laneOps[0]!, [{ type: "automation.lane.create", lane: back }]);
      const name = (lane.trackId && findTrack(live, lane.trackId)?.name) || "Master";
      if (!deletedHere.has(laneId)) returned.push({ id: laneId, name });
    }
    if (!lane || !standing) continue;
    const isOther = standing.id !== lane.id;
    // One that is deleted goes with its points, and one that is made anew at once moves something else.
    if (types.has("automation.lane.delete") && (!isOther || types.has("automation.lane.create"))) continue;
    if (!isOther && !types.has("automation.lane.create") && !types.has("automation.points.replace")) continue;

    const mine = after[lane.id]?.points ?? [];
    const base = before[lane.id]?.points ?? startWhereDrawn(mine, standing);
    const recorded = metadata?.[RECORDED_SPANS_METADATA_KEY] as readonly BeatSpan[] | undefined;
    const points = [...mergePoints(base, mine, standing.points, recorded)];
    const ofPoints = laneOps.filter(({ type }) => type !== "automation.lane.setEnabled");
    for (const op of laneOps)
      carried.set(op, op.type === "automation.lane.setEnabled" ? [{ ...op, laneId: standing.id }] : []);
    if (ofPoints[0]) carried.set(ofPoints[0], [{ type: "automation.points.replace", laneId: standing.id, points }]);
  }
  return { ops: ops.flatMap((op) => carried.get(op) ?? [op]), returned };
}

/** The one point with which a lane is made has the value that was there: nobody drew it, so theirs on its beat holds. */
function startWhereDrawn(mine: AutomationLaneRecord["points"], theirs: AutomationLaneRecord) {
  const isDrawn = mine.length === 1 && theirs.points.some(({ timeBeats }) => timeBeats === mine[0]!.timeBeats);
  return isDrawn ? mine : [];
}

/** Whether the entry has drawn new points in a lane that others have deleted, and what that moves is still there. */
function isToReturn(
  live: EngineProjectSnapshot,
  lane: AutomationLaneRecord,
  before: AutomationLaneRecord | undefined,
  types: ReadonlySet<LaneOperation["type"]>,
): boolean {
  if (types.has("automation.lane.create") || types.has("automation.lane.delete")) return false;
  const isNew = (point: object) => !before?.points.some((other) => valuesEqual(other, point));
  return lane.points.some(isNew) && hasAutomationTarget(live, lane);
}

/** Whether others have drawn in a lane whose points the waiting operations write. */
export function mustCarryLanesOver(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const written = new Set(operations.flatMap((op) => (op.type === "automation.points.replace" ? op.laneId : [])));
  return [...written].some((id) => findAutomationLane(before, id)?.points !== findAutomationLane(after, id)?.points);
}

type LaneOperation = Extract<ProjectOperation, { type: `automation.lane.${string}` | `automation.point${string}` }>;

const isOfLane = (op: ProjectOperation): op is LaneOperation =>
  op.type.startsWith("automation.") && op.type !== "automation.mode.set";
const laneIdOf = (op: LaneOperation): string => (op.type === "automation.lane.create" ? op.lane.id : op.laneId);

/** The lane of the entry whose points have gone into the given one before. */
function sameTarget(
  live: EngineProjectSnapshot,
  lanes: readonly AutomationLaneRecord[],
  standing: AutomationLaneRecord,
): AutomationLaneRecord | undefined {
  const key = automationTargetKey(live, standing);
  return lanes.find((lane) => automationTargetKey(live, lane) === key);
}
