import { unsupportedOperation } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import type { WorkingSnapshot } from "./workingSnapshot.ts";

export function applyProjectUpdate(
  _snapshot: WorkingSnapshot,
  _updates: OperationOf<"project.update">["updates"],
  _now: () => string,
  _affectedClipIds: string[],
): void {
  throw unsupportedOperation("project.update");
}
