/*
 * Begins or resumes the publication of a project by freezing what is to be published. The attempt
 * row keeps the working snapshot, its generation, the ids of its assets and the highest local
 * sequence, while the catalog entry goes to publishing in the same transaction. Edits made
 * afterwards get higher sequences, which is how the cutover tells them from the published ones.
 * Resuming leaves that fence as it was.
 */
import type { CatalogLifecycle, PublicationAttempt, PublicationFenceCapture } from "@corvane/agent";
import { discoverProjectAssets, type EngineProjectSnapshot } from "@corvane/project-ops";
import { nextLocalSequence } from "../operationLog.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { requireActiveCatalogEntry } from "../projects/catalogRows.ts";
import { writePublicationLifecycleTx } from "../projects/projectLifecycle.ts";
import { snapshotJson } from "../records/snapshotJson.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import {
  getCurrentPublicationAttempt,
  getPublicationAttempt,
  type PublicationAttemptKey,
  requirePublicationAttempt,
  trimmedAttemptId,
} from "./publicationAttempts.ts";
import { withdrawUploadsTx } from "./publicationUploads.ts";

/** Begins a publication, or goes on with the attempt of that id, also with one that was blocked. */
export function capturePublicationFence(
  store: LocalProjectStore,
  { projectId, attemptId }: PublicationAttemptKey,
): PublicationFenceCapture {
  // " first " and "first" are the same attempt. An id of blanks throws here, before the project is
  // looked up.
  const key = { projectId, attemptId: trimmedAttemptId(attemptId) };
  return inTransaction(store, () => {
    const { lifecycle } = requireActiveCatalogEntry(store, projectId, "publish");
    if (lifecycle === "cloud_backed") throw new Error(`Cannot publish cloud-backed project "${projectId}"`);
    const now = Date.now();
    const known = getPublicationAttempt(store, projectId, key.attemptId);
    // The id of an ended attempt can't be used again; publishing anew takes a new one.
    if (known) assertNotEnded(known);
    // Either sign is enough, the catalog's or the attempt's own.
    const isBlocked = lifecycle === "publish_blocked" || known?.state === "blocked";
    // An attempt that is known and not blocked is left alone, so a repeated call doesn't set one
    // that is uploading back to preparing.
    if (!known) insertAttempt(store, key, lifecycle, now);
    else if (isBlocked) resumeAttempt(store, key, now);
    // Skipped for a repeat on a running attempt, which therefore writes nothing at all.
    if (isBlocked || lifecycle !== "publishing") writePublicationLifecycleTx(store, projectId, "publishing", now);
    const attempt = requirePublicationAttempt(store, key);
    // A resumed attempt counts as idempotent too, since its fence isn't taken again.
    return { attempt, catalogLifecycle: "publishing", idempotent: known !== null };
  });
}

/**
 * Blocked passes, as such an attempt can be resumed or blocked once more.
 */
export function assertNotEnded({ attemptId, state }: PublicationAttempt): void {
  if (state === "finalized") throw new Error(`Publication attempt "${attemptId}" is already finalized`);
  if (state === "cancelled") throw new Error(`Publication attempt "${attemptId}" was cancelled`);
}

function resumeAttempt(store: LocalProjectStore, { projectId, attemptId }: PublicationAttemptKey, now: number): void {
  // Snapshot, sequence and generation aren't touched, nor is retry_count. Whatever step the
  // attempt was blocked in, it starts from preparing again.
  statement(
    store,
    `UPDATE publication_attempts SET state = 'preparing', last_error = NULL, next_retry_at = NULL, updated_at = ?
     WHERE project_id = ? AND attempt_id = ?`,
  ).run(now, projectId, attemptId);
}

function insertAttempt(
  store: LocalProjectStore,
  { projectId, attemptId }: PublicationAttemptKey,
  lifecycle: CatalogLifecycle,
  now: number,
): void {
  // Two active attempts would have two fences dividing the same log, so the first must be
  // finalized or cancelled before another begins.
  const active = getCurrentPublicationAttempt(store, projectId);
  if (active) {
    throw new Error(`Project "${projectId}" already has active publication attempt "${active.attemptId}"`);
  }
  // Archived and cloud-backed projects were refused by the caller. This stops a project that reads
  // as publishing although no attempt is active.
  if (lifecycle !== "local_only" && lifecycle !== "publish_blocked") {
    throw new Error(`Cannot capture publication fence for project "${projectId}" in lifecycle "${lifecycle}"`);
  }
  // An upload may have come to its end after the attempt before this one had been cancelled.
  withdrawUploadsTx(store, projectId, now);
  // Read in the same transaction as the sequence below, so that snapshot, generation and sequence
  // describe one moment. An edit in between would be in one and not in the other.
  const { workingSnapshot, workingGeneration } = requireProjectState(store, projectId);
  statement(
    store,
    `INSERT INTO publication_attempts (
       attempt_id, project_id, state, fenced_working_generation, fenced_local_sequence, fenced_snapshot_json,
       required_asset_ids_json, created_at, updated_at
     ) VALUES (?, ?, 'preparing', ?, ?, CAST(? AS TEXT), ?, ?, ?)`,
  ).run(
    attemptId,
    projectId,
    workingGeneration,
    currentMaxLocalSequence(store, projectId),
    snapshotJson(workingSnapshot),
    JSON.stringify(extractReferencedAssetIdsFromSnapshot(workingSnapshot)),
    now,
    now,
  );
}

/**
 * The last sequence given out, whatever became of its entry: 2 when the next one is 3, and 0 when
 * the next one is 1.
 */
export function currentMaxLocalSequence(store: LocalProjectStore, projectId: string): number {
  return nextLocalSequence(store, projectId) - 1;
}

export function extractReferencedAssetIdsFromSnapshot(snapshot: EngineProjectSnapshot): string[] {
  return discoverProjectAssets(snapshot).map(({ asset }) => asset.assetId);
}
