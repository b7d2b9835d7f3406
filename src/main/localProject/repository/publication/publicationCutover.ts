/*
 * Makes a publication that the hosted service has accepted the local truth, in one transaction. An
 * attempt that is already finalized is answered from the stored rows; any other that is eligible
 * goes through cutOver. There the local sequence stored with the fence divides the log: entries up
 * to it are absorbed, and those after it are replayed on the confirmed snapshot. State, catalog
 * and attempt are written from that result, and uploads are scheduled last.
 */
import type { ProjectState, PublicationAttempt, PublicationCutover } from "@corvane/agent";
import {
  type ConfirmedRevision,
  type EngineProjectSnapshot,
  nextWorkingGeneration,
  requireConfirmedRevision,
} from "@corvane/project-ops";
import { reconcileSnapshotAssets } from "../assets/reconcileSnapshotAssets.ts";
import { scheduleChatAttachmentUploadsTx } from "../chats/chatAttachmentUploads.ts";
import { pinHistoryAssets } from "../edits/historyFold.ts";
import { loadPendingOperations } from "../operationLog.ts";
import { requireProjectState, writeProjectState } from "../projectStateRows.ts";
import { requireCatalogEntry } from "../projects/catalogRows.ts";
import { writePublicationLifecycleTx } from "../projects/projectLifecycle.ts";
import { pinSnapshotRevision, rebuildWorkingSnapshot } from "../replay.ts";
import { setReplayBasis } from "../replayBasis.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { clearConflictContext } from "../sync/conflictContext.ts";
import { type PublicationAttemptKey, requirePublicationAttempt, trimmedAttemptId } from "./publicationAttempts.ts";
import { PUBLICATION_CUTOVER_ATTEMPT_STATES } from "./publicationSteps.ts";
import { schedulePostFenceLocalOnlyAssetUploadsTx } from "./publicationUploads.ts";

interface FinalizePublicationInput extends PublicationAttemptKey {
  /** That the hosted service gave the project. */
  readonly remoteRevision: ConfirmedRevision;
  /** The fenced snapshot, with the name that the service gave the project. */
  readonly confirmedSnapshot: EngineProjectSnapshot;
  /**
   * Null or left out, the owner in the catalog stays.
   */
  readonly ownerUserId?: string | null;
}

/** From here on the hosted service has the authoritative revisions. What was edited since the fence stays on top. */
export function finalizePublicationLocally(
  store: LocalProjectStore,
  input: FinalizePublicationInput,
): PublicationCutover {
  // Checked before a transaction is opened, so a value such as -1 fails without touching the
  // store.
  const remoteRevision = requireConfirmedRevision(input.remoteRevision);
  return inTransaction(store, () => finalizePublicationLocallyTx(store, { ...input, remoteRevision }));
}

/**
 * The caller must hold a transaction: cutOver writes several tables and can throw between them,
 * and only a rollback then keeps log, state, catalog and attempt in step. The checks in this
 * function come before the first write.
 */
export function finalizePublicationLocallyTx(
  store: LocalProjectStore,
  input: FinalizePublicationInput,
): PublicationCutover {
  const { projectId, remoteRevision } = input;
  const attemptId = trimmedAttemptId(input.attemptId);
  // The check for a confirmed revision lets 0 pass, which a project has before the service
  // confirmed anything. A published project starts at 1.
  if (remoteRevision < 1) throw new Error(`Remote revision must be a positive integer, got ${remoteRevision}`);
  if (input.confirmedSnapshot.projectId !== projectId) {
    throw new Error("Confirmed snapshot projectId does not match publication project");
  }
  const attempt = requirePublicationAttempt(store, { projectId, attemptId });
  const catalog = requireCatalogEntry(store, projectId);
  const state = requireProjectState(store, projectId);
  if (attempt.state !== "finalized") {
    assertReadyForCutover(attempt);
    return cutOver(store, attempt, state, input);
  }
  assertFinalizedWith(attempt, remoteRevision);
  // No filter by sequence is needed: the cutover confirmed the pending entries up to the fence, so
  // those still pending came after it.
  const pendingPostFenceCount = loadPendingOperations(store, projectId).length;
  return { attempt, catalog, state, idempotent: true, absorbedOperationCount: 0, pendingPostFenceCount };
}

/**
 * Takes the attempt and state as they were before the cutover. The steps depend on their order,
 * since loadPendingOperations answers differently before and after the history is absorbed.
 */
function cutOver(
  store: LocalProjectStore,
  attempt: PublicationAttempt,
  before: ProjectState,
  input: FinalizePublicationInput,
): PublicationCutover {
  const { projectId, fencedLocalSequence } = attempt;
  const { remoteRevision, ownerUserId = null } = input;
  const now = Date.now();
  // Has to be read before absorbPublishedHistory, which makes these entries confirmed. With
  // pending sequences 2 and 3 and the fence at 2, this holds 2.
  const absorbed = loadPendingOperations(store, projectId).filter(
    (entry) => entry.localSequence <= fencedLocalSequence,
  );
  // The file of a clip that was deleted before the fence is in neither of the new snapshots.
  // Pinning keeps it referenced, so that undo can bring the clip back.
  pinHistoryAssets(store, projectId, absorbed, before.confirmedSnapshot, attempt.fencedSnapshot, now);
  const absorbedOperationCount = absorbPublishedHistory(store, attempt, now);
  // Read again now that the entries up to the fence are confirmed, which leaves those to be
  // replayed: with pending sequences 2 and 3 and the fence at 2, this holds 3.
  const postFence = loadPendingOperations(store, projectId);
  // The snapshot may still carry the revision it had when it was fenced. It must agree with
  // confirmedRevision, also within its project.
  const confirmedSnapshot = pinSnapshotRevision(input.confirmedSnapshot, remoteRevision);
  // The replay throws if a later edit no longer fits, such as a clip.create whose track the
  // confirmed snapshot lacks. The absorbed history is then rolled back with the rest.
  const state: ProjectState = {
    projectId,
    confirmedRevision: remoteRevision,
    confirmedSnapshot,
    workingSnapshot: rebuildWorkingSnapshot(confirmedSnapshot, postFence),
    workingGeneration: nextWorkingGeneration(before.workingGeneration),
    updatedAt: now,
  };
  setReplayBasis(store, projectId, "confirmed");
  writeProjectState(store, state);
  writePublishedCatalogEntry(store, state, ownerUserId);
  writeFinalizedAttempt(store, attempt, remoteRevision, now);
  clearConflictContext(store, projectId);
  // Throws if the snapshot describes an asset otherwise than the stored row does. State, catalog
  // and attempt are already written by then, and the transaction takes them back.
  reconcileSnapshotAssets(store, confirmedSnapshot, now);
  // The attempt's required assets came from the fenced snapshot, so files that only later edits
  // use weren't among them. They are scheduled here, and those of chat messages below.
  schedulePostFenceLocalOnlyAssetUploadsTx(store, projectId, fencedLocalSequence, now);
  scheduleChatAttachmentUploadsTx(store, projectId, now);
  // Attempt and catalog are read again, since the objects at hand still show them as they were
  // before the writes.
  return {
    attempt: requirePublicationAttempt(store, attempt),
    catalog: requireCatalogEntry(store, projectId),
    state,
    idempotent: false,
    absorbedOperationCount,
    pendingPostFenceCount: postFence.length,
  };
}

/** Several parts of the page may learn of the same success, and the project may have moved on when the last one reports. */
function assertFinalizedWith({ attemptId, remoteRevision }: PublicationAttempt, requested: ConfirmedRevision): void {
  // Only the attempt's own revision counts, not the one the project has reached: after a cutover
  // with 1, a repeat with 1 passes even if the project is at 2, and a repeat with 2 throws.
  if (remoteRevision === requested) return;
  const finalized = `is finalized with revision ${remoteRevision ?? "unknown"}`;
  throw new Error(`Publication attempt "${attemptId}" ${finalized}, expected ${requested}`);
}

function assertReadyForCutover({ attemptId, state }: PublicationAttempt): void {
  if (state === "cancelled") throw new Error(`Publication attempt "${attemptId}" was cancelled`);
  if (state === "blocked") {
    throw new Error(`Publication attempt "${attemptId}" is blocked; resume before cutover`);
  }
  // Compared with some, because includes on this narrower tuple wouldn't accept the wider state
  // type. A state added to that type later is refused until it is listed.
  if (!PUBLICATION_CUTOVER_ATTEMPT_STATES.some((eligible) => eligible === state)) {
    throw new Error(`Publication attempt "${attemptId}" is not eligible for cutover`);
  }
}

/** Pending entries, and those that were settled on this device without a revision. */
export const UNPUBLISHED_LOCAL_HISTORY_SQL =
  "(status = 'pending' OR (status = 'confirmed' AND remote_revision IS NULL AND source = 'local'))";

/** The entries up to the fence are part of what the service has now, without revisions of their own. Answers how many. */
function absorbPublishedHistory(store: LocalProjectStore, attempt: PublicationAttempt, now: number): number {
  const { projectId, fencedLocalSequence } = attempt;
  // Counts pending entries and those already settled here, so a folded edit and a pending one make
  // 2. Setting the source to http also takes them out of the condition: a second run would find
  // none and couldn't count them again.
  const { changes } = statement(
    store,
    `UPDATE project_operation_log SET status = 'confirmed', remote_revision = NULL, confirmed_at = ?, source = 'http'
     WHERE project_id = ? AND local_sequence <= ? AND ${UNPUBLISHED_LOCAL_HISTORY_SQL}`,
  ).run(now, projectId, fencedLocalSequence);
  // The service has these edits as part of the snapshot, so they mustn't be sent once more. Rows
  // of entries after the fence stay and are sent as usual.
  statement(
    store,
    `DELETE FROM sync_outbox WHERE operation_id IN (
       SELECT id FROM project_operation_log WHERE project_id = ? AND local_sequence <= ?
     )`,
  ).run(projectId, fencedLocalSequence);
  return changes;
}

function writeFinalizedAttempt(
  store: LocalProjectStore,
  { projectId, attemptId }: PublicationAttempt,
  remoteRevision: ConfirmedRevision,
  now: number,
): void {
  // The traces of an earlier block are cleared, while retry_count keeps telling how often there
  // was one.
  statement(
    store,
    `UPDATE publication_attempts SET state = 'finalized', remote_revision = ?, finalized_at = ?, last_error = NULL,
       next_retry_at = NULL, updated_at = ?
     WHERE project_id = ? AND attempt_id = ?`,
  ).run(remoteRevision, now, now, projectId, attemptId);
}

function writePublishedCatalogEntry(
  store: LocalProjectStore,
  { projectId, confirmedRevision, confirmedSnapshot, updatedAt }: ProjectState,
  ownerUserId: string | null,
): void {
  // On an archived project this leaves the lifecycle archived, which the last update below relies
  // on to find it.
  writePublicationLifecycleTx(store, projectId, "cloud_backed", updatedAt);
  // A name that is empty after trimming becomes NULL and leaves the old one in place, as a null
  // owner does: " Song (2) " is stored as "Song (2)", and "  " changes nothing.
  statement(
    store,
    `UPDATE local_project_catalog SET
       name = COALESCE(NULLIF(?, ''), name),
       remote_revision = ?,
       owner_user_id = COALESCE(?, owner_user_id)
     WHERE project_id = ?`,
  ).run(confirmedSnapshot.project.name.trim(), confirmedRevision, ownerUserId, projectId);
  // Whoever archived the project in the meantime wanted it gone, and only now is there a copy to delete.
  statement(
    store,
    `UPDATE local_project_catalog SET pending_remote_delete = 1, remote_delete_completed_at = NULL
     WHERE project_id = ? AND lifecycle = 'archived'`,
  ).run(projectId);
}
