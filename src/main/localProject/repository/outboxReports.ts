import type { OutboxEntry, OutboxState } from "@corvane/agent";
import { findOutboxByClientOpId } from "./outboxRows.ts";
import { inTransaction, statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

// What became of an entry that was sent. A report about an entry that has left the outbox changes nothing.

/** The send failed, and may succeed later. With the last try that it has, the entry is dead. */
export function scheduleOutboxRetry(
  store: LocalProjectStore,
  clientOpId: string,
  error: string,
  nextAttemptAt: number,
): void {
  const outbox = findOutboxByClientOpId(store, clientOpId)?.outbox;
  if (!outbox) return;
  const attemptCount = outbox.attemptCount + 1;
  if (attemptCount >= outbox.maxAttempts) writeFailure(store, { ...outbox, attemptCount }, "dead", error);
  else writeFailure(store, { ...outbox, attemptCount }, "retrying", error, nextAttemptAt);
}

/** The entry isn't sent any more; its edit stays in the project. */
export function markOutboxDead(store: LocalProjectStore, clientOpId: string, error: string): void {
  const entry = findOutboxByClientOpId(store, clientOpId);
  if (entry) writeFailure(store, entry.outbox, "dead", error);
}

/** The entry waits until the user has decided what is to become of it. */
export function markOutboxConflict(store: LocalProjectStore, clientOpId: string, error: string): void {
  const entry = findOutboxByClientOpId(store, clientOpId);
  if (!entry) return;
  inTransaction(store, () => {
    writeFailure(store, entry.outbox, "conflict", error);
    statement(store, "UPDATE project_operation_log SET status = 'conflict' WHERE id = ?").run(entry.operation.id);
  });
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
