/*
 * Stores at most one conflict per project, as a JSON context beside the ids of the log entries it
 * affects. Both ways of noting a conflict, and clearing one that has a sync block, end in the same
 * upsert, which reads the old row first and carries its block over. Clearing therefore deletes the
 * row only if no block is stored.
 */
import type { ConflictContext } from "@corvane/agent";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

export const CLOUD_HISTORY_REPAIR_REASON = "cloud history needs repair";

export function readConflictContext(store: LocalProjectStore, projectId: string): ConflictContext | null {
  const query = statement<{ context_json: string }>(
    store,
    "SELECT context_json FROM project_conflicts WHERE project_id = ?",
  );
  const row = query.get(projectId);
  return row ? JSON.parse(row.context_json) : null;
}

export { clearConflictContext as clearConflict, readConflictContext as getConflictContext };

/** Notes a conflict that affects all local work that the hosted service doesn't have. */
export function setConflictContext(store: LocalProjectStore, projectId: string, context: ConflictContext): void {
  // Entries with another status are left out: of one pending, one confirmed and one in conflict,
  // the first and the last are listed, in local order.
  const unsettled = statement<{ id: string }>(
    store,
    `SELECT id FROM project_operation_log WHERE project_id = ? AND status IN ('pending', 'conflict')
     ORDER BY local_sequence`,
  );
  const affected = unsettled.all(projectId).map(({ id }) => id);
  writeConflictContext(store, projectId, context, affected);
}

/** Keeps what is known of a conflict besides. */
export function blockProjectSync(store: LocalProjectStore, projectId: string, occurredAt: number): void {
  // The order of the spread matters. The empty list stands only if no conflict is stored; the
  // reason, time and block come after it and so replace the stored ones.
  const context = {
    conflictedClientOpIds: [],
    ...readConflictContext(store, projectId),
    reason: CLOUD_HISTORY_REPAIR_REASON,
    occurredAt,
    syncBlocked: "cloud_history_needs_repair",
  } as const;
  // The upsert overwrites both columns, so the stored ids have to be read and handed back or they
  // would be lost.
  writeConflictContext(store, projectId, context, readAffectedOperationIds(store, projectId));
}

function readAffectedOperationIds(store: LocalProjectStore, projectId: string): string[] {
  const query = statement<{ affected_operation_ids_json: string }>(
    store,
    "SELECT affected_operation_ids_json FROM project_conflicts WHERE project_id = ?",
  );
  return JSON.parse(query.get(projectId)?.affected_operation_ids_json ?? "[]");
}

/** A stored sync block outlives whatever context is written over it. */
export function writeConflictContext(
  store: LocalProjectStore,
  projectId: string,
  context: ConflictContext,
  affectedOperationIds: readonly string[],
): void {
  // Has to be read before the upsert replaces the row. A stored block also wins over one in the
  // new context, since it is spread in last.
  const syncBlocked = readConflictContext(store, projectId)?.syncBlocked;
  statement(
    store,
    `INSERT INTO project_conflicts (project_id, context_json, affected_operation_ids_json) VALUES (?, ?, ?)
     ON CONFLICT (project_id) DO UPDATE SET
       context_json = excluded.context_json,
       affected_operation_ids_json = excluded.affected_operation_ids_json`,
  ).run(
    projectId,
    JSON.stringify(syncBlocked ? { ...context, syncBlocked } : context),
    JSON.stringify(affectedOperationIds),
  );
}

/** Forgets the conflict; of a sync block, the bare block stays. */
export function clearConflictContext(store: LocalProjectStore, projectId: string): void {
  const context = readConflictContext(store, projectId);
  if (!context?.syncBlocked) {
    statement(store, "DELETE FROM project_conflicts WHERE project_id = ?").run(projectId);
    return;
  }
  // Only the time and the block are taken over. The block would survive the write anyway, but the
  // snapshot and the conflicted ids are dropped by not being named here.
  const { occurredAt, syncBlocked } = context;
  const block = { conflictedClientOpIds: [], reason: CLOUD_HISTORY_REPAIR_REASON, occurredAt, syncBlocked };
  writeConflictContext(store, projectId, block, []);
}
