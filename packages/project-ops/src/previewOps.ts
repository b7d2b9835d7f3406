import { unsupportedOperation } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import type { WorkingSnapshot } from "./workingSnapshot.ts";

export function applyPreviewAccept(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"preview.accept">,
  _affectedTrackIds: string[],
  _affectedClipIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyPreviewReject(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"preview.reject">,
  _affectedTrackIds: string[],
  _affectedClipIds: string[],
): void {
  throw unsupportedOperation(op.type);
}
