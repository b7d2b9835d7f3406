/*
 * Moves all stored project data with audio clips to the form of schema version 14: snapshots,
 * unsettled operations, receipts and the fences of publication attempts. Each project is rewritten
 * from its confirmed snapshot outwards, since its operations can only be read against the state
 * they were made on. Recording lengths from the asset table are handed to each conversion.
 */
import { writeSchemaMeta } from "../profileGuard.ts";
import { requireProjectState, updateProjectState } from "../repository/projectStateRows.ts";
import { snapshotJson } from "../repository/records/snapshotJson.ts";
import { parseStoredSnapshot } from "../repository/records/storedSnapshot.ts";
import { inTransaction, statement } from "../repository/statement.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import { readAssetDurations } from "./assetDurations.ts";
import { migrateLegacyAudioSnapshot } from "./legacyAudioClips.ts";
import { migrateLocalMutationReceiptMetadata } from "./legacyReceiptAudio.ts";
import { migrateAudioEntries } from "./pendingAudioOperations.ts";
import { loadUnsettledOperations, rewriteReceiptMetadata, storeOperations } from "./storedEntries.ts";
import { hasUnresolvedConflict } from "./unresolvedConflict.ts";
import { validateMigratedAudioSnapshot } from "./validateMigratedAudioSnapshot.ts";

/** Gives every stored audio clip its state in seconds. Data that doesn't fit fails, and nothing is changed. */
export function migrateAudioClipStateV14(store: LocalProjectStore): void {
  // The version is written in the same transaction as the data, so a failure in any project leaves
  // both at the old form.
  inTransaction(store, () => {
    const projects = statement<{ project_id: string }>(
      store,
      "SELECT project_id FROM project_state ORDER BY project_id",
    );
    for (const { project_id: projectId } of projects.all()) migrateProject(store, projectId);
    migratePublicationFences(store);
    writeSchemaMeta(store.db, "db_version", "14");
  });
}

function migrateProject(store: LocalProjectStore, projectId: string): void {
  const durations = readAssetDurations(store, projectId);
  const state = requireProjectState(store, projectId);
  const confirmedSnapshot = migrateLegacyAudioSnapshot(state.confirmedSnapshot, durations);
  const shown = migrateLegacyAudioSnapshot(state.workingSnapshot, durations);
  const unsettled = loadUnsettledOperations(store, projectId);
  // The unsettled operations are converted in order, starting from the confirmed snapshot; the
  // result is the project with them applied.
  const { entries, result } = migrateAudioEntries(confirmedSnapshot, unsettled, durations);
  // Entries come back in the order they were given, so the index pairs each with its row.
  for (const [index, entry] of unsettled.entries()) storeOperations(store, entry, entries[index]!.ops);
  // The replayed result is preferred. Without one, or while a conflict is unresolved, the
  // converted working snapshot is kept.
  const workingSnapshot = result && !hasUnresolvedConflict(store, projectId) ? result : shown;
  validateMigratedAudioSnapshot(workingSnapshot);
  updateProjectState(store, projectId, { confirmedSnapshot, workingSnapshot });
  // Receipts come last because their conversion needs the finished working snapshot.
  rewriteReceiptMetadata(store, projectId, (metadata) =>
    migrateLocalMutationReceiptMetadata(metadata, workingSnapshot, durations),
  );
}

function migratePublicationFences(store: LocalProjectStore): void {
  const attempts = statement<{ project_id: string; attempt_id: string }>(
    store,
    "SELECT project_id, attempt_id FROM publication_attempts ORDER BY project_id, attempt_id",
  );
  const query = statement<{ fence: Buffer }>(
    store,
    `SELECT CAST(fenced_snapshot_json AS BLOB) AS fence FROM publication_attempts
     WHERE project_id = ? AND attempt_id = ?`,
  );
  // Only the ids are listed up front; the snapshots, which may be large, are read and written one
  // at a time.
  for (const { project_id: projectId, attempt_id: attemptId } of attempts.all()) {
    const fence = parseStoredSnapshot(query.get(projectId, attemptId)!.fence);
    const migrated = migrateLegacyAudioSnapshot(fence, readAssetDurations(store, projectId));
    statement(
      store,
      `UPDATE publication_attempts SET fenced_snapshot_json = CAST(? AS TEXT)
       WHERE project_id = ? AND attempt_id = ?`,
    ).run(snapshotJson(migrated), projectId, attemptId);
  }
}
