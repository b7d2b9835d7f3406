import type { DeviceKind } from "@corvane/sound-catalog";
import { unsupportedOperation } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import type { EngineProjectSnapshot, TrackKind, TrackRecord } from "./records.ts";
import type { WorkingSnapshot } from "./workingSnapshot.ts";

export function applyTrackCreate(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"track.create">,
  _generateId: () => string,
  _affectedTrackIds: string[],
  _affectedClipIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyTrackDelete(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"track.delete">,
  _deletedClipIds: string[],
  _deletedTrackIds: string[],
  _deletedAutomationLaneIds: string[],
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyTrackUpdate(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"track.update">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyTrackReorder(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"track.reorder">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyTrackDuplicate(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"track.duplicate">,
  _affectedTrackIds: string[],
  _affectedClipIds: string[],
  _affectedAutomationLaneIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function assertTrackUpdateDoesNotOrphanEffectAutomation(
  _snapshot: EngineProjectSnapshot,
  _trackId: string,
  _prospectiveEffects: TrackRecord["effects"],
): void {
  throw unsupportedOperation("effect.add");
}

export function assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation(
  _snapshot: EngineProjectSnapshot,
  _trackId: string,
  _prospectiveDeviceKind: DeviceKind | undefined,
  _prospectiveTrackKind: TrackKind | undefined,
): void {
  throw unsupportedOperation("device.assign");
}
