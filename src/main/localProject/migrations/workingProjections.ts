/*
 * Brings stored projects to database version 16 in one transaction. Receipts in the operation log
 * are rewritten first. Then each project either gets its pending entries rewritten with recovered
 * ids and a matching working snapshot, or keeps the working snapshot it has, with the replay basis
 * set so that this snapshot counts. The version stamp is written last, and the report tells for
 * each project which way was taken.
 */
import type { ProjectState } from "@corvane/agent";
import { snapshotsEquivalent } from "@corvane/project-ops";
import { upgradeLocalMutationReceiptMetadata } from "../mutationReceipt.ts";
import { writeSchemaMeta } from "../profileGuard.ts";
import { loadPendingOperations } from "../repository/operationLog.ts";
import { requireProjectState, updateProjectState } from "../repository/projectStateRows.ts";
import { pinSnapshotRevision } from "../repository/replay.ts";
import { setReplayBasis } from "../repository/replayBasis.ts";
import { inTransaction, statement } from "../repository/statement.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import { renameAgentRunRevisionColumns } from "./agentRunColumns.ts";
import { readAssetDurations } from "./assetDurations.ts";
import { recoverLegacyGeneratedIds } from "./legacyGeneratedIds.ts";
import { rewriteReceiptMetadata, storeOperations } from "./storedEntries.ts";
import { hasUnresolvedConflict } from "./unresolvedConflict.ts";
import type { MigratedProjection, V16MigrationReport } from "./v16MigrationReport.ts";

/**
 * Older programs made up ids anew whenever they replayed a pending entry. Now the entry has to name them; where they can't
 * be found out, the project goes on from the working snapshot that the user saw last.
 */
export function migrateWorkingProjectionsV16(store: LocalProjectStore): V16MigrationReport {
  return inTransaction(store, () => {
    renameAgentRunRevisionColumns(store);
    const upgradedReceipts = upgradeLegacyMutationReceipts(store);
    const projects = projectIds(store, "project_state").map((projectId) => ({
      projectId,
      ...migrateProjectWorkingProjection(store, projectId),
    }));
    // Written within the same transaction as the projects, so that the stamp and the migrated rows
    // are kept or given up together.
    writeSchemaMeta(store.db, "db_version", "16");
    return { projects, upgradedReceipts };
  });
}

/** Answers how many there were. */
export function upgradeLegacyMutationReceipts(store: LocalProjectStore): number {
  return projectIds(store, "project_operation_log")
    .map((projectId) => rewriteReceiptMetadata(store, projectId, upgradeLocalMutationReceiptMetadata))
    .reduce((sum, count) => sum + count, 0);
}

/**
 * A table name can't be bound as a parameter, so it becomes part of the SQL text; the type limits
 * it to two fixed names. The log has a row per entry, hence DISTINCT.
 */
function projectIds(store: LocalProjectStore, table: "project_state" | "project_operation_log"): string[] {
  const query = statement<{ project_id: string }>(
    store,
    `SELECT DISTINCT project_id FROM ${table} ORDER BY project_id`,
  );
  return query.all().map((row) => row.project_id);
}

export function migrateProjectWorkingProjection(store: LocalProjectStore, projectId: string): MigratedProjection {
  const state = requireProjectState(store, projectId);
  // The way out when nothing can be recovered. The entries stay as they are, so the count is 0.
  const keepStored = (outcome: MigratedProjection["outcome"]) => {
    pinStoredWorkingRevision(store, state);
    setReplayBasis(store, projectId, "stored_snapshot");
    return { outcome, recoveredIds: 0 };
  };
  // Asked before the entries are even loaded, so that a project in conflict has none of them
  // rewritten.
  if (hasUnresolvedConflict(store, projectId)) return keepStored("kept-conflict");

  const pending = loadPendingOperations(store, projectId);
  const { confirmedSnapshot, workingSnapshot: stored } = state;
  const durations = readAssetDurations(store, projectId);
  const recovery = recoverLegacyGeneratedIds(confirmedSnapshot, pending, stored, durations);
  // The status becomes part of the outcome, so a new status needs a matching outcome in the
  // report.
  if (recovery.status !== "verified") return keepStored(`kept-${recovery.status}`);

  const { entries, workingSnapshot, recoveredIds } = recovery;
  // Entries are paired by position: the recovery has to return one for each pending entry, in the
  // same order.
  for (const [index, entry] of pending.entries()) storeOperations(store, entry, entries[index]!.ops);
  // The operations are stored by now in either case; only the snapshot is left alone when it is
  // equivalent.
  if (snapshotsEquivalent(workingSnapshot, stored)) return { outcome: "unchanged", recoveredIds };
  updateProjectState(store, projectId, { workingSnapshot });
  return { outcome: "rebuilt", recoveredIds };
}

export function pinStoredWorkingRevision(
  store: LocalProjectStore,
  { projectId, confirmedRevision, workingSnapshot: stored }: ProjectState,
): void {
  // The comparison below is by identity: the row is written only if pinning gave another object
  // than the stored snapshot.
  const workingSnapshot = pinSnapshotRevision(stored, confirmedRevision);
  if (workingSnapshot !== stored) updateProjectState(store, projectId, { workingSnapshot });
}
