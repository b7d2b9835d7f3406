/*
 * Withdraws an outbox entry by writing a tombstone on it, in one transaction with all that follows
 * from that. An entry that isn't being sent is also closed in the operation log, and the working
 * snapshot is written anew without the clip. One that is being sent gets the tombstone alone: its
 * state, its log status and the snapshot stay as they are.
 */
import type { OutboxTombstone, ProjectState } from "@corvane/agent";
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { requireProjectState, writeWorkingSnapshot } from "../projectStateRows.ts";
import { applyOpsToSnapshot, pinSnapshotRevision, rebuildWorkingSnapshot } from "../replay.ts";
import { standsForItself } from "../replayBasis.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { findOutboxByClientOpId } from "./outboxRows.ts";

/** The user took back a clip before the hosted service got it: the entry that created it is never sent. */
export function markOutboxTombstoned(store: LocalProjectStore, clientOpId: string, tombstone: OutboxTombstone): void {
  const entry = findOutboxByClientOpId(store, clientOpId);
  if (!entry) return;
  const { operationId, projectId, state } = entry.outbox;
  // An entry that is on its way arrives or doesn't; its sender finds the tombstone with it.
  const isSending = state === "syncing";
  inTransaction(store, () => {
    // The tombstone by itself keeps a 'syncing' entry from being claimed again, since the claim
    // query passes over rows that have one.
    statement(
      store,
      `UPDATE sync_outbox SET state = ?, tombstone_json = ?, next_attempt_at = NULL, last_error = NULL
       WHERE operation_id = ?`,
    ).run(isSending ? state : "tombstoned", JSON.stringify(tombstone), operationId);
    if (isSending) return;
    statement(store, "UPDATE project_operation_log SET status = 'tombstoned' WHERE id = ?").run(operationId);
    const now = Date.now();
    const project = requireProjectState(store, projectId);
    const workingSnapshot = withoutClip(store, project, tombstone.clipId, now);
    if (workingSnapshot) writeWorkingSnapshot(store, project, workingSnapshot, now);
  });
}

/** Null when nothing changes. */
function withoutClip(
  store: LocalProjectStore,
  { projectId, confirmedSnapshot, confirmedRevision, workingSnapshot }: ProjectState,
  clipId: string,
  now: number,
): EngineProjectSnapshot | null {
  if (!standsForItself(store, projectId)) {
    return rebuildWorkingSnapshot(confirmedSnapshot, loadPendingOperationsForFold(store, projectId));
  }
  const deletion: ProjectOperation = { type: "clip.delete", clipId };
  try {
    return pinSnapshotRevision(applyOpsToSnapshot(workingSnapshot, [deletion], now).snapshot, confirmedRevision);
  } catch {
    // A deletion that can't be applied leaves the snapshot as it was. The tombstone and the log
    // status are written all the same, since the error doesn't leave the transaction's callback.
    return null;
  }
}
