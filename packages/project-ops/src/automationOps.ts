import { nextEntityVersion } from "./clocks.ts";
import { ProjectOpError, unsupportedOperation } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import { appendUnique, findTrack, replaceTrack, type WorkingSnapshot } from "./workingSnapshot.ts";

export function applyAutomationLaneCreate(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"automation.lane.create">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyAutomationLaneDelete(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"automation.lane.delete">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
  _deletedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyAutomationLaneSetEnabled(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"automation.lane.setEnabled">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyAutomationPointAdd(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"automation.point.add">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyAutomationPointMove(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"automation.point.move">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyAutomationPointDelete(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"automation.point.delete">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyAutomationPointsReplace(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"automation.points.replace">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyAutomationModeSet(
  snapshot: WorkingSnapshot,
  op: OperationOf<"automation.mode.set">,
  affectedTrackIds: string[],
): void {
  const track = findTrack(snapshot, op.trackId);
  if (!track) throw new ProjectOpError("Track not found", "P0001");
  replaceTrack(snapshot, { ...track, automationMode: op.mode, version: nextEntityVersion(track.version) });
  appendUnique(affectedTrackIds, track.id);
}
