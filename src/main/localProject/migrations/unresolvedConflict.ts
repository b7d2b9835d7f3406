import { hasConflictedOperations } from "../repository/operationLog.ts";
import { statement } from "../repository/statement.ts";
import type { LocalProjectStore } from "../repository/store.ts";

/** Whether the working snapshot holds work that a replay of the pending entries wouldn't give. */
export function hasUnresolvedConflict(store: LocalProjectStore, projectId: string): boolean {
  const query = statement(store, "SELECT 1 FROM project_conflicts WHERE project_id = ?");
  return hasConflictedOperations(store, projectId) || query.get(projectId) !== undefined;
}
