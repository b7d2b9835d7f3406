/*
 * Writes one log entry together with its outbox row, and reads an outbox row back by operation id.
 * Both rows share the entry's id, which is what the later join relies on. Nothing here opens a
 * transaction, so a failure between the inserts is undone only by the caller's.
 */
import { DEFAULT_MAX_ATTEMPTS, type LocalProjectOperation, type OutboxEntry } from "@corvane/agent";
import { insertClientOperationKey } from "../operationLog.ts";
import { largeJson } from "../records/largeJson.ts";
import { type OutboxRow, rowToOutboxEntry } from "../records/outboxEntry.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/**
 * Narrows the log's operation type so that a client operation id must be present, since it is also
 * recorded as a key of its own.
 */
export type PendingEntry = LocalProjectOperation & { readonly clientOpId: string };

/** Adds an entry to the log and queues it for the hosted service, within the caller's transaction. */
export function insertPendingEntry(store: LocalProjectStore, entry: PendingEntry, coalesceKey?: string): OutboxEntry {
  const { id, projectId, clientOpId, createdAt } = entry;
  // The casts make SQLite store both JSON columns as text, whatever form largeJson binds.
  statement(
    store,
    `INSERT INTO project_operation_log (
       id, project_id, local_sequence, client_op_id, base_revision, source, status, ops_json, metadata_json,
       created_at, operation_time
     ) VALUES (?, ?, ?, ?, ?, ?, ?, CAST(? AS TEXT), CAST(? AS TEXT), ?, ?)`,
  ).run(
    id,
    projectId,
    entry.localSequence,
    clientOpId,
    entry.baseRevision,
    entry.source,
    entry.status,
    largeJson(entry.ops),
    entry.metadata && largeJson(entry.metadata),
    createdAt,
    entry.operationTime,
  );
  insertClientOperationKey(store, projectId, clientOpId, id, createdAt);
  statement(
    store,
    `INSERT INTO sync_outbox (operation_id, project_id, state, max_attempts, coalesce_key, created_at)
     VALUES (?, ?, 'pending', ${DEFAULT_MAX_ATTEMPTS}, ?, ?)`,
  ).run(id, projectId, coalesceKey ?? null, createdAt);
  // Built from the values just written rather than read back, so a column added to the insert must
  // be added here too.
  return {
    operationId: id,
    projectId,
    clientOpId,
    state: "pending",
    attemptCount: 0,
    maxAttempts: DEFAULT_MAX_ATTEMPTS,
    ...(coalesceKey && { coalesceKey }),
    createdAt,
  };
}

export function loadOutboxByOperationId(store: LocalProjectStore, operationId: string): OutboxEntry | null {
  const query = statement<OutboxRow & { client_op_id: string | null }>(
    store,
    `SELECT outbox.*, log.client_op_id FROM sync_outbox AS outbox
     JOIN project_operation_log AS log ON log.id = outbox.operation_id
     WHERE outbox.operation_id = ?`,
  );
  const row = query.get(operationId);
  // An entry logged without a client operation id gets an empty string, while null means that no
  // outbox row was found.
  return row ? rowToOutboxEntry(row, row.client_op_id ?? "") : null;
}
