/*
 * Moves an existing publication attempt forward, blocks it or cancels it. Each change trims the
 * id, checks the stored state inside a transaction, updates the row and answers with the row read
 * back. Blocking and cancelling set the catalog lifecycle in the same transaction, so the two
 * can't part; moving forward needs the lifecycle to be publishing already. A blocked attempt is
 * resumed through capturePublicationFence, and finalizing is left to the cutover.
 */
import type { PublicationAttempt, PublicationAttemptState } from "@corvane/agent";
import { requireCatalogEntry } from "../projects/catalogRows.ts";
import { writePublicationLifecycleTx } from "../projects/projectLifecycle.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { type PublicationAttemptKey, requirePublicationAttempt, trimmedAttemptId } from "./publicationAttempts.ts";
import { assertNotEnded } from "./publicationFence.ts";
import { withdrawUploadsTx } from "./publicationUploads.ts";

/** Those in which an attempt goes forward. */
export const PUBLICATION_CUTOVER_ATTEMPT_STATES = [
  "preparing",
  "uploading",
  "finalizing",
] as const satisfies PublicationAttemptState[];

/**
 * Taken from the list, so the type and the check at cutover can't differ. Blocked, finalized and
 * cancelled can't be asked for through updatePublicationAttemptState, as each has its own way in.
 */
type PublicationCutoverAttemptState = (typeof PUBLICATION_CUTOVER_ATTEMPT_STATES)[number];

interface MarkPublicationAttemptBlockedInput extends PublicationAttemptKey {
  readonly error: string;
  /**
   * Only stored here. Left out, it clears the time of an earlier block.
   */
  readonly nextRetryAt?: number | null;
}

/** The attempt waits until its fence is captured again. */
export function markPublicationAttemptBlocked(
  store: LocalProjectStore,
  { projectId, attemptId, error, nextRetryAt = null }: MarkPublicationAttemptBlockedInput,
): PublicationAttempt {
  const key = { projectId, attemptId: trimmedAttemptId(attemptId) };
  const reason = error.trim();
  // Thrown before the transaction, so a blank reason doesn't raise the retry count.
  if (reason === "") throw new Error("Publication block error cannot be empty");
  return inTransaction(store, () => {
    // An attempt that is blocked already may be blocked again: the count goes from 1 to 2, and the
    // new reason and time replace the old.
    assertNotEnded(requirePublicationAttempt(store, key));
    const now = Date.now();
    statement(
      store,
      `UPDATE publication_attempts SET state = 'blocked', retry_count = retry_count + 1, last_error = ?,
         next_retry_at = ?, updated_at = ?
       WHERE project_id = ? AND attempt_id = ?`,
    ).run(reason, nextRetryAt, now, projectId, key.attemptId);
    writePublicationLifecycleTx(store, projectId, "publish_blocked", now);
    return requirePublicationAttempt(store, key);
  });
}

interface CancelPublicationAttemptInput extends PublicationAttemptKey {
  /** The hosted service has said that it gave the attempt up. */
  readonly serviceCancelled?: boolean;
}

/** The project is on this device only again, and nothing of it is sent any more. */
export function cancelPublicationAttempt(
  store: LocalProjectStore,
  { projectId, attemptId, serviceCancelled = false }: CancelPublicationAttemptInput,
): PublicationAttempt {
  const key = { projectId, attemptId: trimmedAttemptId(attemptId) };
  return inTransaction(store, () => {
    const attempt = requirePublicationAttempt(store, key);
    // The cutover has made the project cloud backed by then, and local_only would contradict that.
    if (attempt.state === "finalized") {
      throw new Error(`Cannot cancel finalized publication attempt "${key.attemptId}"`);
    }
    // Returns before any write. A second attempt may be running by now, and setting local_only
    // here would take the lifecycle away from it.
    if (attempt.state === "cancelled") return attempt;
    // Until then the cancellation is decided here alone, so preparing, uploading and blocked
    // attempts need no word from the service. Calling a project local that the service has
    // published would leave the two at odds.
    if (attempt.state === "finalizing" && !serviceCancelled) {
      throw new Error("The project may be published already: without the hosted service, that can't be cancelled");
    }
    const now = Date.now();
    statement(
      store,
      `UPDATE publication_attempts SET state = 'cancelled', cancelled_at = ?, updated_at = ?
       WHERE project_id = ? AND attempt_id = ?`,
    ).run(now, now, projectId, key.attemptId);
    writePublicationLifecycleTx(store, projectId, "local_only", now);
    // Done in the same transaction, so no upload stays scheduled for an attempt that has ended.
    withdrawUploadsTx(store, projectId, now);
    return requirePublicationAttempt(store, key);
  });
}

interface UpdatePublicationAttemptStateInput extends PublicationAttemptKey {
  readonly state: PublicationCutoverAttemptState;
}

export function updatePublicationAttemptState(
  store: LocalProjectStore,
  { projectId, attemptId, state }: UpdatePublicationAttemptStateInput,
): PublicationAttempt {
  const key = { projectId, attemptId: trimmedAttemptId(attemptId) };
  return inTransaction(store, () => {
    // Comes first, so a blocked or archived project is refused by its lifecycle whatever the
    // attempt says.
    const { lifecycle } = requireCatalogEntry(store, projectId);
    if (lifecycle !== "publishing") {
      throw new Error(`Cannot update publication attempt while catalog lifecycle is "${lifecycle}"`);
    }
    const attempt = requirePublicationAttempt(store, key);
    if (attempt.state === "finalized" || attempt.state === "cancelled") {
      throw new Error(`Publication attempt "${key.attemptId}" is no longer active`);
    }
    if (attempt.state === "blocked") {
      throw new Error(`Publication attempt "${key.attemptId}" is blocked; resume before advancing state`);
    }
    // The order of the three steps isn't checked here: the caller decides which comes next, and
    // setting the same one again only renews updated_at.
    statement(
      store,
      "UPDATE publication_attempts SET state = ?, updated_at = ? WHERE project_id = ? AND attempt_id = ?",
    ).run(state, Date.now(), projectId, key.attemptId);
    return requirePublicationAttempt(store, key);
  });
}
