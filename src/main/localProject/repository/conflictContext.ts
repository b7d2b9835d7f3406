import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

/** Why a project's local work can't be carried on on top of the hosted service's history. */
export interface ConflictContext {
  /** What the service had at that point. */
  readonly snapshot?: EngineProjectSnapshot;
  readonly project?: unknown;
  readonly conflictedClientOpIds: readonly string[];
  readonly reason: string;
  readonly occurredAt: number;
  /** The service's history itself can't be replayed here: only a successful reseed lifts this. */
  readonly syncBlocked?: "cloud_history_needs_repair";
}

export const CLOUD_HISTORY_REPAIR_REASON = "cloud history needs repair";

export function readConflictContext(store: LocalProjectStore, projectId: string): ConflictContext | null {
  const query = statement<{ context_json: string }>(
    store,
    "SELECT context_json FROM project_conflicts WHERE project_id = ?",
  );
  const row = query.get(projectId);
  return row ? JSON.parse(row.context_json) : null;
}

/** A stored sync block outlives whatever context is written over it. */
export function writeConflictContext(
  store: LocalProjectStore,
  projectId: string,
  context: ConflictContext,
  affectedOperationIds: readonly string[],
): void {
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
  const { occurredAt, syncBlocked } = context;
  const block = { conflictedClientOpIds: [], reason: CLOUD_HISTORY_REPAIR_REASON, occurredAt, syncBlocked };
  writeConflictContext(store, projectId, block, []);
}
