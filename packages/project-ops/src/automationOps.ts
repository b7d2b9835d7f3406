/*
 * Carries out the automation operations of a batch on a working snapshot, which they change in
 * place. Operations on an existing lane look it up first, build a changed copy and put that in its
 * place; creation runs its checks and then appends. Checks come before the write, so a refused
 * operation leaves the lanes as they were. Each operation also records the lanes and tracks it
 * touched in the id lists shared by the batch.
 */
import {
  AUTOMATION_MAX_POINTS_PER_LANE,
  type AutomationPoint,
  parseAutomatableLane,
  parseAutomationLane,
  pickDefined,
} from "@corvane/sound-catalog";
import {
  assertInstrumentMidiAutomationTrack,
  automationLaneParseContext,
  findLaneByTarget,
  validateAutomationLaneForProject,
  withLastingTarget,
} from "./automationTargets.ts";
import { ProjectOpError } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import type { AutomationLaneRecord, EngineProjectSnapshot } from "./records.ts";
import { requireTrack, storeChangedTrack } from "./trackChange.ts";
import {
  appendUnique,
  type BatchIds,
  ensureAutomationLanes,
  findAutomationLane,
  replaceAutomationLane,
  type WorkingSnapshot,
} from "./workingSnapshot.ts";

/** A lane that the catalogue refuses fails with the catalogue's own error. */
export function applyAutomationLaneCreate(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.lane.create">,
  ids: BatchIds,
): void {
  // Runs before the parser, so that a track that is no synth or sampler is refused with the
  // engine's error and not the catalogue's.
  assertInstrumentMidiAutomationTrack(snapshot, op.lane);
  const parsed = parseAutomatableLane(op.lane, automationLaneParseContext(snapshot, op.lane));
  // Where the effect stood is of no use: by now others may have moved it.
  const lane = withLastingTarget(parsed, []);
  // Parsing doesn't settle everything: whether the track exists, has the effect and lets the
  // parameter be written is decided here.
  validateAutomationLaneForProject(snapshot, lane);
  if (findAutomationLane(snapshot, lane.id)) {
    throw new ProjectOpError(`Automation lane already exists: ${lane.id}`, "22023");
  }
  // Compares what the lanes move, not how they say it: a lane for slot 1 and one for the reverb
  // standing there are duplicates.
  if (findLaneByTarget(snapshot, lane)) {
    throw new ProjectOpError("Duplicate automation target for track", "22023");
  }
  // The list may not exist yet. The new lane goes last.
  ensureAutomationLanes(snapshot).push(lane);
  listLane(lane, ids);
}

export function applyAutomationLaneDelete(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.lane.delete">,
  ids: BatchIds,
): void {
  const lane = assertAutomationLane(snapshot, op.laneId);
  // Builds a new list, so an array that somebody took from the snapshot earlier keeps the lane.
  snapshot.automationLanes = snapshot.automationLanes?.filter(({ id }) => id !== lane.id);
  appendUnique(ids.deletedAutomationLaneIds, lane.id);
  listLane(lane, ids);
}

export function applyAutomationLaneSetEnabled(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.lane.setEnabled">,
  ids: BatchIds,
): void {
  const lane = assertAutomationLane(snapshot, op.laneId);
  // The target isn't checked again, so a lane can be switched even when its effect is gone.
  replaceAutomationLane(snapshot, { ...lane, enabled: op.enabled });
  listLane(lane, ids);
}

export function applyAutomationPointAdd(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.point.add">,
  ids: BatchIds,
): void {
  const lane = assertAutomationLane(snapshot, op.laneId);
  // Appended last, because sorting keeps the order at equal beats: the new point lands behind
  // those already there.
  const points = [...lane.points, op.point];
  assertPointCount(points);
  replaceLanePoints(snapshot, lane, points);
  listLane(lane, ids);
}

/** Of several points at the beat, the first moves. */
export function applyAutomationPointMove(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.point.move">,
  ids: BatchIds,
): void {
  const lane = assertAutomationLane(snapshot, op.laneId);
  // The beat must match exactly. Without a match the index is -1, which reads as undefined and
  // leads to the error below.
  const index = lane.points.findIndex(({ timeBeats }) => timeBeats === op.timeBeats);
  const point = lane.points[index];
  if (!point) throw pointNotFound(op.timeBeats);
  // The point keeps its index until the sort. Moved from beat 0 to an occupied beat 1, it
  // therefore comes before the point there. Fields that the patch leaves undefined keep their
  // values.
  replaceLanePoints(snapshot, lane, lane.points.with(index, { ...point, ...pickDefined(op.patch) }));
  listLane(lane, ids);
}

/** Of several points at the beat, all go. */
export function applyAutomationPointDelete(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.point.delete">,
  ids: BatchIds,
): void {
  const lane = assertAutomationLane(snapshot, op.laneId);
  const points = lane.points.filter(({ timeBeats }) => timeBeats !== op.timeBeats);
  // An unchanged length means that no point stood at the beat, which is an error and not a silent
  // success.
  if (points.length === lane.points.length) throw pointNotFound(op.timeBeats);
  // Not validated, so that a lane whose target has changed can still be cleared.
  replaceAutomationLane(snapshot, { ...lane, points });
  listLane(lane, ids);
}

export function applyAutomationPointsReplace(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.points.replace">,
  ids: BatchIds,
): void {
  const lane = assertAutomationLane(snapshot, op.laneId);
  // Counted before the points are sorted and parsed, so too long a list fails with the engine's
  // error.
  assertPointCount(op.points);
  replaceLanePoints(snapshot, lane, op.points);
  listLane(lane, ids);
}

export function applyAutomationModeSet(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.mode.set">,
  ids: BatchIds,
): void {
  // The mode belongs to the track and not to a lane, so no lane is listed.
  storeChangedTrack(snapshot, { ...requireTrack(snapshot, op.trackId), automationMode: op.mode }, ids);
}

/**
 * Gives the lane or throws, so callers need no check of their own for a missing one.
 */
export function assertAutomationLane(snapshot: EngineProjectSnapshot, laneId: string): AutomationLaneRecord {
  const lane = findAutomationLane(snapshot, laneId);
  if (!lane) throw new ProjectOpError(`Automation lane not found: ${laneId}`, "P0001");
  return lane;
}

/** Refuses points that don't fit the lane's target, with the catalogue's own error. */
export function replaceLanePoints(
  snapshot: WorkingSnapshot,
  lane: AutomationLaneRecord,
  points: readonly AutomationPoint[],
): void {
  const changed = { ...lane, points: sortAutomationPoints(points) };
  // Called only for the error it may throw; what gets stored is the sorted copy. It has to come
  // before the replacement, or refused points would already be in the snapshot.
  parseAutomationLane(changed, automationLaneParseContext(snapshot, lane));
  replaceAutomationLane(snapshot, changed);
}

/** Points at the same beat, which make a jump, keep their order. */
export function sortAutomationPoints(points: readonly AutomationPoint[]): AutomationPoint[] {
  // toSorted is stable and returns a new array, so the operation's own points aren't reordered.
  return points.toSorted((a, b) => a.timeBeats - b.timeBeats);
}

function assertPointCount(points: readonly AutomationPoint[]): void {
  // The maximum itself is allowed: 512 points pass, 513 don't.
  if (points.length > AUTOMATION_MAX_POINTS_PER_LANE) {
    throw new ProjectOpError("Automation lane exceeds max points", "22023");
  }
}

function pointNotFound(timeBeats: number): ProjectOpError {
  return new ProjectOpError(`Automation point not found at beat ${timeBeats}`, "P0001");
}

function listLane(lane: AutomationLaneRecord, ids: BatchIds): void {
  appendUnique(ids.affectedAutomationLaneIds, lane.id);
  // A lane without a track, such as the master's, adds only its own id.
  if (lane.trackId !== null) appendUnique(ids.affectedTrackIds, lane.trackId);
}
