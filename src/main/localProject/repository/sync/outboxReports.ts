import type { OutboxEntry, OutboxJoinRow, OutboxState } from "@corvane/agent";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { findOutboxByClientOpId } from "./outboxRows.ts";

// What became of an entry that was sent. A report changes nothing once the entry has left the outbox, or waits for the
// user: it may come late, and an edit that is in conflict must not go out again by itself.

/** The send failed, and may succeed later. With the last try that it has, the entry is dead. */
export function scheduleOutboxRetry(
  store: LocalProjectStore,
  clientOpId: string,
  error: string,
  nextAttemptAt: number,
): void {
  const outbox = findSentEntry(store, clientOpId)?.outbox;
  if (!outbox) return;
  const attemptCount = outbox.attemptCount + 1;
  if (attemptCount >= outbox.maxAttempts) writeFailure(store, { ...outbox, attemptCount }, "dead", error);
  else writeFailure(store, { ...outbox, attemptCount }, "retrying", error, nextAttemptAt);
}

/** The entry isn't sent any more; its edit stays in the project. */
export function markOutboxDead(store: LocalProjectStore, clientOpId: string, error: string): void {
  const entry = findSentEntry(store, clientOpId);
  if (entry) writeFailure(store, entry.outbox, "dead", error);
}

/** The same for an entry that was never sent, since that would be in vain. */
export function giveUpSending(store: LocalProjectStore, entry: OutboxEntry, reason: string): void {
  writeFailure(store, entry, "dead", reason);
}

/** The entry waits until the user has decided what is to become of it. */
export function markOutboxConflict(store: LocalProjectStore, clientOpId: string, error: string): void {
  const entry = findSentEntry(store, clientOpId);
  if (!entry) return;
  inTransaction(store, () => {
    writeFailure(store, entry.outbox, "conflict", error);
    statement(store, "UPDATE project_operation_log SET status = 'conflict' WHERE id = ?").run(entry.operation.id);
  });
}

const SENT_STATES: readonly OutboxState[] = ["syncing", "pending", "retrying"];

function findSentEntry(store: LocalProjectStore, clientOpId: string): OutboxJoinRow | null {
  const entry = findOutboxByClientOpId(store, clientOpId);
  return entry && SENT_STATES.includes(entry.outbox.state) ? entry : null;
}

function writeFailure(
  store: LocalProjectStore,
  { operationId, attemptCount }: OutboxEntry,
  state: OutboxState,
  error: string,
  nextAttemptAt: number | null = null,
): void {
  statement(
    store,
    "UPDATE sync_outbox SET state = ?, attempt_count = ?, last_error = ?, next_attempt_at = ? WHERE operation_id = ?",
  ).run(state, attemptCount, error, nextAttemptAt, operationId);
}

/** The asset has arrived after all, so the entries that were given up for it are sent, with all that builds on them. */
export function reviveEntriesWaitingFor(store: LocalProjectStore, projectId: string, assetId: string): void {
  statement(
    store,
    `UPDATE sync_outbox SET state = 'pending', last_error = NULL
     WHERE project_id = @projectId AND state = 'dead' AND last_error IN (
       SELECT waiting.last_error FROM operation_asset_dependencies AS dependency
       JOIN sync_outbox AS waiting ON waiting.operation_id = dependency.operation_id
       WHERE dependency.project_id = @projectId AND dependency.asset_id = @assetId AND waiting.state = 'dead'
     )`,
  ).run({ projectId, assetId });
}
