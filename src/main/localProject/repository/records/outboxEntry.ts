import type { LocalProjectOperation } from "./operation.ts";

/** "synced" may be asked for but is never stored: the row of a confirmed operation is deleted. */
export type OutboxState = "pending" | "syncing" | "retrying" | "dead" | "synced" | "conflict" | "tombstoned";

/** After this many failed tries an entry is dead, and a transfer has failed. */
export const DEFAULT_MAX_ATTEMPTS = 8;

/** An operation that waits for the hosted service. */
export interface OutboxEntry {
  readonly operationId: string;
  readonly projectId: string;
  readonly clientOpId: string;
  readonly state: OutboxState;
  readonly attemptCount: number;
  readonly maxAttempts: number;
  readonly lastError?: string;
  readonly nextAttemptAt?: number;
  readonly coalesceKey?: string;
  readonly tombstone?: OutboxTombstone;
  readonly createdAt: number;
}

/** The user took back a clip whose creation may already be on its way. */
export interface OutboxTombstone {
  readonly kind: "clip.create.cancelled";
  readonly clipId: string;
  readonly tombstonedAt: number;
  readonly remoteCreateAcked?: boolean;
}

export interface OutboxJoinRow {
  readonly outbox: OutboxEntry;
  readonly operation: LocalProjectOperation;
}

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
