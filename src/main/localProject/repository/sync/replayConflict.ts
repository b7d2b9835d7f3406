/*
 * Records that a replay stopped at a waiting entry, and takes that record away again later. What
 * the replay reports as failed is shaped into a context, which is stored while the log entry and
 * its outbox row turn to 'conflict'; the context is cleared once no entry of the project is in
 * conflict.
 */
import type { ConflictContext } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { hasConflictedOperations } from "../operationLog.ts";
import type { ReplayResult } from "../replay.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { clearConflictContext, writeConflictContext } from "./conflictContext.ts";

export function conflictOfReplay(
  confirmed: EngineProjectSnapshot,
  { operation: { clientOpId }, message }: NonNullable<ReplayResult["failed"]>,
  defaultReason: string,
  occurredAt: number,
): ConflictContext {
  const conflictedClientOpIds = clientOpId ? [clientOpId] : [];
  // An empty message falls back to the default reason.
  return { snapshot: confirmed, conflictedClientOpIds, reason: message || defaultReason, occurredAt };
}

/** Notes that a pending entry no longer applies. The entry waits until the conflict is settled. */
export function persistConflict(
  store: LocalProjectStore,
  projectId: string,
  conflict: ConflictContext,
  failedOperationId: string,
): void {
  writeConflictContext(store, projectId, conflict, [failedOperationId]);
  statement(store, "UPDATE project_operation_log SET status = 'conflict' WHERE id = ?").run(failedOperationId);
  // An entry without a client op id yields null here, so no outbox row changes.
  statement(
    store,
    `UPDATE sync_outbox SET state = 'conflict', last_error = ? WHERE operation_id =
       (SELECT id FROM project_operation_log WHERE id = ? AND client_op_id IS NOT NULL)`,
  ).run(conflict.reason, failedOperationId);
}

export function clearConflictContextWhenSettled(store: LocalProjectStore, projectId: string): void {
  if (!hasConflictedOperations(store, projectId)) clearConflictContext(store, projectId);
}
