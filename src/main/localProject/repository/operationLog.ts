/*
 * Answers what a project's log holds: its pending entries, the next free number, the entry behind
 * a client operation id, whether work is unsettled, and where an active publication ends. Whole
 * entries are decoded by `rowToOperation`, while the yes-or-no questions share one helper that
 * fetches no more than a single row. The one write here ties a client operation id to an entry,
 * which the lookup by that id then relies on.
 */
import type { LocalProjectOperation } from "@corvane/agent";
import { type OperationRow, rowToOperation } from "./records/operation.ts";
import { statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

/** In the order of the log. */
export function loadPendingOperations(store: LocalProjectStore, projectId: string): LocalProjectOperation[] {
  // Entries in conflict are left out; ask `hasConflictedOperations` about those. A row that can't
  // be decoded fails the whole call instead of being skipped.
  const query = statement<OperationRow>(
    store,
    "SELECT * FROM project_operation_log WHERE project_id = ? AND status = 'pending' ORDER BY local_sequence",
  );
  return query.all(projectId).map(rowToOperation);
}

/** The same without their metadata, which replaying doesn't need. */
export function loadPendingOperationsForFold(store: LocalProjectStore, projectId: string): LocalProjectOperation[] {
  // An unchanged entry is handed out as the same object each time, so callers mustn't alter it.
  return store.pendingOperations.load(projectId);
}

/**
 * Call it in the transaction that inserts the entry, or two writers could get the same number.
 */
export function nextLocalSequence(store: LocalProjectStore, projectId: string): number {
  const query = statement<{ newest: number | null }>(
    store,
    "SELECT MAX(local_sequence) AS newest FROM project_operation_log WHERE project_id = ?",
  );
  // MAX over no rows gives one row with null, so an empty log starts at 1. Entries of every status
  // count: with 1, 2 and a tombstoned 5, the answer is 6.
  return (query.get(projectId)?.newest ?? 0) + 1;
}

/** Also finds the entry that a mutation was merged into. */
export function findOperationByClientOpId(
  store: LocalProjectStore,
  projectId: string,
  clientOpId: string,
): LocalProjectOperation | null {
  // Several keys may lead to one entry, so its own clientOpId can differ from the one asked for.
  const query = statement<OperationRow>(
    store,
    `SELECT log.* FROM client_operation_keys AS key
     JOIN project_operation_log AS log ON log.id = key.operation_id
     WHERE key.project_id = ? AND key.client_op_id = ?`,
  );
  const row = query.get(projectId, clientOpId);
  return row ? rowToOperation(row) : null;
}

/** Fails when the project has used the client operation id before. */
export function insertClientOperationKey(
  store: LocalProjectStore,
  projectId: string,
  clientOpId: string,
  operationId: string,
  createdAt: number,
): void {
  statement(
    store,
    "INSERT INTO client_operation_keys (project_id, client_op_id, operation_id, created_at) VALUES (?, ?, ?, ?)",
  ).run(projectId, clientOpId, operationId, createdAt);
}

/**
 * Whatever the source: an entry that came from elsewhere also counts until it is confirmed or
 * tombstoned.
 */
export function hasUnsettledOperations(store: LocalProjectStore, projectId: string): boolean {
  return exists(
    store,
    "SELECT 1 FROM project_operation_log WHERE project_id = ? AND status IN ('pending', 'conflict') LIMIT 1",
    projectId,
  );
}

export function hasConflictedOperations(store: LocalProjectStore, projectId: string): boolean {
  return exists(
    store,
    "SELECT 1 FROM project_operation_log WHERE project_id = ? AND status = 'conflict' LIMIT 1",
    projectId,
  );
}

/**
 * Narrower than `hasUnsettledOperations`: a pending entry whose source is "http" doesn't count.
 */
export function hasPendingLocalWork(store: LocalProjectStore, projectId: string): boolean {
  return exists(
    store,
    `SELECT 1 FROM project_operation_log
     WHERE project_id = ? AND status IN ('pending', 'conflict') AND source = 'local' LIMIT 1`,
    projectId,
  );
}

/** The last entry that the active publication covers: what comes after it must stay pending until it is through. */
export function activePublicationFence(store: LocalProjectStore, projectId: string): number | null {
  // With several active attempts the lowest fence holds. Without one, MIN still gives a row, whose
  // null is the answer.
  const query = statement<{ fence: number | null }>(
    store,
    `SELECT MIN(fenced_local_sequence) AS fence FROM publication_attempts
     WHERE project_id = ? AND state NOT IN ('finalized', 'cancelled')`,
  );
  return query.get(projectId)?.fence ?? null;
}

/**
 * The query must take the project id as its one parameter. No row means undefined, and that alone
 * means no.
 */
function exists(store: LocalProjectStore, query: string, projectId: string): boolean {
  return statement(store, query).get(projectId) !== undefined;
}
