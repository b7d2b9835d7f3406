import { ProjectOpError, unsupportedOperation } from "./errors.ts";
import { assertExpectedVersion } from "./guards.ts";
import type { OperationOf } from "./operationForms.ts";
import { appendUnique, findClip, type WorkingSnapshot } from "./workingSnapshot.ts";

export function applyClipCreate(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"clip.create">,
  _affectedTrackIds: string[],
  _affectedClipIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applySharedClipMutation(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"clip.move" | "clip.transfer" | "clip.resize" | "clip.update" | "clip.content.replace">,
  _affectedTrackIds: string[],
  _affectedClipIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyClipDelete(
  snapshot: WorkingSnapshot,
  op: OperationOf<"clip.delete">,
  affectedTrackIds: string[],
  deletedClipIds: string[],
): void {
  const clip = findClip(snapshot, op.clipId);
  if (!clip) throw new ProjectOpError("Clip not found", "P0001");
  assertExpectedVersion("clip", op.expectedVersion, clip.version);
  snapshot.clips = snapshot.clips.filter((other) => other !== clip);
  appendUnique(affectedTrackIds, clip.trackId);
  appendUnique(deletedClipIds, clip.id);
}

export function applyClipSplit(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"clip.split">,
  _affectedTrackIds: string[],
  _affectedClipIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyClipDuplicate(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"clip.duplicate">,
  _affectedTrackIds: string[],
  _affectedClipIds: string[],
): void {
  throw unsupportedOperation(op.type);
}
