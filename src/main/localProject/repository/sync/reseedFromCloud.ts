import type { ProjectState, RecoveryOutcome, ReseedFromCloudInput, ReseedPreview } from "@corvane/agent";
import { computeWorkingSnapshotChange, type EngineProjectSnapshot } from "@corvane/project-ops";
import { projectedState } from "../projectedOutcome.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { discardConflictedOperationsTx, restoreConflictedToPending } from "./conflictedOperations.ts";
import { findLostTrims } from "./lostTrims.ts";
import { findMissingFromCloud, recreateMissingFrom } from "./missingFromCloudEntry.ts";
import { presentNews } from "./pendingRebase.ts";
import {
  cloudConfirmed,
  confirmCommitted,
  forceUnsettledLatest,
  settleWorking,
  tryRecovery,
  unchangedProject,
} from "./recovery.ts";

/** What is at stake when the project starts anew from the hosted service's copy. */
export function previewReseed(
  store: LocalProjectStore,
  projectId: string,
  cloud: EngineProjectSnapshot,
): ReseedPreview {
  const state = requireProjectState(store, projectId);
  const pendingCount = countUnsettledEntries(store, projectId);
  return { pendingCount, missing: findMissingFromCloud(store, state, cloud) };
}

/**
 * Starts the project anew from the hosted service's copy, and makes again what that has lost. The only way out when the
 * service's history can't be replayed here.
 */
export function reseedFromCloud(store: LocalProjectStore, input: ReseedFromCloudInput): RecoveryOutcome {
  const key = `reseed:${input.projectId}:${input.requestKey}`;
  const done = store.recoveryOutcomes.get(key);
  if (done) return { status: "applied", ...unchangedProject(store, input.projectId), ...done, replayed: true };
  const outcome = tryRecovery(store, () => reseedTx(store, input));
  if (outcome.status === "applied") {
    const { reapplied, recreated, discarded } = outcome;
    // Only now that it is committed: a request that failed at that has to be carried out when it comes again.
    store.recoveryOutcomes.set(key, { reapplied, recreated, discarded });
  }
  return outcome;
}

function reseedTx(
  store: LocalProjectStore,
  input: ReseedFromCloudInput,
): Extract<RecoveryOutcome, { status: "applied" }> {
  const { projectId, force = false } = input;
  const before = requireProjectState(store, projectId);
  const cloud = cloudConfirmed(input.snapshot);
  assertNotOutdated(before, cloud);

  const now = Date.now();
  const committed = input.committed ?? [];
  let discarded = 0;
  let recreated = 0;
  if (input.pending === "discard") {
    confirmCommitted(store, cloud, committed, now);
    discarded = countUnsettledEntries(store, projectId);
    discardConflictedOperationsTx(store, projectId);
  } else {
    restoreConflictedToPending(store, projectId);
    // While what the service has accepted still counts as waiting: what that has deleted isn't lost.
    recreated = recreateMissingFrom(store, before, cloud, `${input.requestKey}:recreate`, now);
    confirmCommitted(store, cloud, committed, now);
    if (force) forceUnsettledLatest(store, projectId);
  }
  const defaultReason = "Local changes could not be re-applied to the cloud version";
  const { state, news } = settleWorking(store, before, cloud, defaultReason, {
    previousConfirmed: before.confirmedSnapshot,
    allowDrops: force,
  });
  const reapplied = countUnsettledEntries(store, projectId) - (recreated > 0 ? 1 : 0);
  // With the sync block, which no other way of settling a conflict lifts.
  statement(store, "DELETE FROM project_conflicts WHERE project_id = ?").run(projectId);

  const lostTrims = input.pending === "discard" ? [] : findLostTrims(store, before, state.workingSnapshot);
  const change = computeWorkingSnapshotChange(before.workingSnapshot, state.workingSnapshot, { entityBootstrap: true });
  return {
    status: "applied",
    ...projectedState(state, before.workingGeneration, change),
    reapplied,
    recreated,
    discarded,
    ...presentNews({ ...news, lostTrims }),
  };
}

/** The log has the history after an older copy, so a catch-up would pass over it, and its edits would be gone. */
function assertNotOutdated({ confirmedRevision }: ProjectState, cloud: EngineProjectSnapshot): void {
  if (cloud.revision >= confirmedRevision) return;
  throw new Error(
    `The cloud copy is at revision ${cloud.revision}, before the project's confirmed revision ${confirmedRevision}`,
  );
}

function countUnsettledEntries(store: LocalProjectStore, projectId: string): number {
  const query = statement<{ count: number }>(
    store,
    `SELECT COUNT(*) AS count FROM project_operation_log WHERE project_id = ? AND status IN ('pending', 'conflict')`,
  );
  return query.get(projectId)?.count ?? 0;
}
