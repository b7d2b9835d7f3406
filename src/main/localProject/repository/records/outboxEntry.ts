/*
 * Maps a database row to an outbox entry, where a missing value means a missing key instead of
 * null: spreading null or an empty string adds nothing. Texts are tested for truth, so an empty
 * one counts as missing too, while `next_attempt_at` is compared with null so that 0 is kept. A
 * tombstone that isn't valid JSON makes the whole mapping throw.
 */
import type { OutboxEntry, OutboxState } from "@corvane/agent";

export interface OutboxRow {
  readonly operation_id: string;
  readonly project_id: string;
  readonly state: OutboxState;
  readonly attempt_count: number;
  readonly max_attempts: number;
  readonly next_attempt_at: number | null;
  readonly last_error: string | null;
  readonly coalesce_key: string | null;
  readonly ack_context_json: string | null;
  readonly tombstone_json: string | null;
  readonly created_at: number;
  readonly claimed_at: number | null;
}

/** The client operation id stands in the operation's log entry. */
export function rowToOutboxEntry(row: OutboxRow, clientOpId: string): OutboxEntry {
  return {
    operationId: row.operation_id,
    projectId: row.project_id,
    clientOpId,
    state: row.state,
    attemptCount: row.attempt_count,
    maxAttempts: row.max_attempts,
    ...(row.last_error && { lastError: row.last_error }),
    ...(row.next_attempt_at !== null && { nextAttemptAt: row.next_attempt_at }),
    ...(row.coalesce_key && { coalesceKey: row.coalesce_key }),
    ...(row.tombstone_json && { tombstone: JSON.parse(row.tombstone_json) }),
    createdAt: row.created_at,
  };
}
