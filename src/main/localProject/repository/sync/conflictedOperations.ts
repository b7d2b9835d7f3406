/*
 * Ends a conflict from local data alone, either by making the unsettled entries pending again and
 * replaying them on the confirmed snapshot, or by tombstoning them and going back to that
 * snapshot. Both ways write a new working snapshot and clear the conflict, of which a sync block
 * remains. The functions ending in Tx open no transaction themselves, so that they can be part of
 * a larger one; their callers have to provide it.
 */
import type { ProjectState } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { resetFailedUploadTransfers } from "../assets/assetUploads.ts";
import { scheduleLocalGcCandidates } from "../assets/localAssetGcSchedule.ts";
import { extractAssetIdsFromSnapshot } from "../assets/referencedAssets.ts";
import { listHeldChatAttachmentAssetIds } from "../chats/chatAttachmentHolds.ts";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { requireProjectState, writeWorkingSnapshot } from "../projectStateRows.ts";
import type { AssetTransferRow } from "../records/assetTransfer.ts";
import { pinSnapshotRevision, tryReplayPendingOps } from "../replay.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { clearConflictContext } from "./conflictContext.ts";

// The two ways out of a conflict that need nothing of the hosted service.

/** Has everything sent again as it is. Fails, and changes nothing, when it doesn't apply any more. */
export function restoreConflictedOperationsToPending(store: LocalProjectStore, projectId: string): ProjectState {
  // The statuses are changed before the replay shows whether the entries still apply, so a failure
  // relies on the transaction to undo them.
  return inTransaction(store, () => restoreConflictedOperationsToPendingTx(store, projectId));
}

export function restoreConflictedOperationsToPendingTx(store: LocalProjectStore, projectId: string): ProjectState {
  const now = Date.now();
  const state = requireProjectState(store, projectId);
  // Has to come first: the reset of uploads and the replay both go by pending entries and would
  // pass over those still in conflict.
  restoreConflictedToPending(store, projectId);
  resetFailedDependenciesForPendingOperations(store, projectId, now);
  const pending = loadPendingOperationsForFold(store, projectId);
  // Starts from the confirmed snapshot, not the working one, which may already contain the same
  // edits.
  const { workingSnapshot, failed } = tryReplayPendingOps(state.confirmedSnapshot, pending);
  if (failed) {
    const reason = failed.message || "pending replay failed";
    throw new Error(`Cannot restore conflicted operations for project "${projectId}": ${reason}`);
  }
  clearConflictContext(store, projectId);
  return writeWorkingSnapshot(store, state, workingSnapshot, now);
}

/** Lets all entries wait for their turn again, also those that had been given up. Replays nothing. */
export function restoreConflictedToPending(store: LocalProjectStore, projectId: string): void {
  statement(
    store,
    "UPDATE project_operation_log SET status = 'pending' WHERE project_id = ? AND status = 'conflict'",
  ).run(projectId);
  // Clearing the time of the next attempt ends any wait that a retry had set. The attempt count
  // stays, and rows with a tombstone are left alone.
  statement(
    store,
    `UPDATE sync_outbox SET state = 'pending', last_error = NULL, next_attempt_at = NULL
     WHERE project_id = ? AND tombstone_json IS NULL AND state IN ('pending', 'retrying', 'conflict', 'dead')`,
  ).run(projectId);
}

/** An entry whose upload has been given up would never be sent, and would hold back all later ones. */
export function resetFailedDependenciesForPendingOperations(
  store: LocalProjectStore,
  projectId: string,
  now: number,
): void {
  // Looks for uploads that ended as failed or cancelled and that a pending entry depends on.
  // Cancelled ones count, too, since giving up earlier work may have stopped an upload that a
  // newer entry needs.
  const query = statement<AssetTransferRow>(
    store,
    `SELECT * FROM asset_transfers
     WHERE project_id = ? AND direction = 'upload' AND state IN ('failed', 'cancelled') AND asset_id IN (
       SELECT asset_id FROM operation_asset_dependencies AS dependency
       JOIN project_operation_log AS log ON log.id = dependency.operation_id
       WHERE log.project_id = asset_transfers.project_id AND log.status = 'pending'
     )`,
  );
  resetFailedUploadTransfers(store, query.all(projectId), now);
}

/** Gives up all local work that the hosted service doesn't have. */
export function discardConflictedOperations(store: LocalProjectStore, projectId: string): ProjectState {
  return inTransaction(store, () => discardConflictedOperationsTx(store, projectId));
}

export function discardConflictedOperationsTx(store: LocalProjectStore, projectId: string): ProjectState {
  const now = Date.now();
  const state = requireProjectState(store, projectId);
  // Must run before the update below: it finds the outbox rows by the status of their log entries,
  // and once these are tombstoned it would match none.
  statement(
    store,
    `DELETE FROM sync_outbox WHERE operation_id IN (
       SELECT id FROM project_operation_log WHERE project_id = ? AND status IN ('pending', 'conflict')
     )`,
  ).run(projectId);
  statement(
    store,
    `UPDATE project_operation_log SET status = 'tombstoned'
     WHERE project_id = ? AND status IN ('pending', 'conflict')`,
  ).run(projectId);
  // Goes by the confirmed snapshot, because the working one still contains the clips that are
  // being given up and would keep their transfers going.
  cancelUnusedTransfers(store, state.confirmedSnapshot, now);
  const workingSnapshot = pinSnapshotRevision(state.confirmedSnapshot, state.confirmedRevision);
  const restored = writeWorkingSnapshot(store, state, workingSnapshot, now);
  scheduleLocalGcCandidates(store, projectId, now);
  clearConflictContext(store, projectId);
  return restored;
}

/** What a chat holds has nothing to do with the work that was given up. */
function cancelUnusedTransfers(store: LocalProjectStore, snapshot: EngineProjectSnapshot, now: number): void {
  const { projectId } = snapshot;
  // An asset stays in use if either the confirmed project or a chat needs it. With asset 8 only in
  // a discarded take and asset 9 attached to a chat, just the transfer of 8 is cancelled.
  const used = [...extractAssetIdsFromSnapshot(snapshot), ...listHeldChatAttachmentAssetIds(store, projectId, now)];
  // The direction isn't asked for, so this isn't limited to uploads. Passing the ids as one JSON
  // array keeps the statement the same for any number of them; an empty array cancels all
  // unfinished transfers of the project.
  statement(
    store,
    `UPDATE asset_transfers SET state = 'cancelled', next_attempt_at = NULL, last_error = 'restore_cloud', updated_at = ?
     WHERE project_id = ? AND state IN ('pending', 'active', 'failed')
       AND asset_id NOT IN (SELECT value FROM json_each(?))`,
  ).run(now, projectId, JSON.stringify(used));
}
