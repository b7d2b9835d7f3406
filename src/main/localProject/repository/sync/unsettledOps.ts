/*
 * Joins the operations of one project's log rows in the chosen statuses into a single list, by
 * local sequence and then by their order within each row.
 */
import type { OperationStatus } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { type OperationRow, rowToOperation } from "../records/operation.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** All that local entries do which the hosted service doesn't have, one after the other. */
export function unsettledOps(
  store: LocalProjectStore,
  projectId: string,
  statuses: readonly OperationStatus[] = ["pending", "conflict"],
): ProjectOperation[] {
  // The statuses go in as one JSON array, so the SQL stays the same for any number; an empty list
  // matches nothing.
  const query = statement<OperationRow>(
    store,
    `SELECT * FROM project_operation_log
     WHERE project_id = ? AND status IN (SELECT value FROM json_each(?)) ORDER BY local_sequence`,
  );
  return query.all(projectId, JSON.stringify(statuses)).flatMap((row) => rowToOperation(row).ops);
}
