import type { LocalProjectStore } from "../repository/store.ts";
import { columnNames } from "./laterColumns.ts";

/** The table, with a column's name before and after. */
export const AGENT_RUN_GENERATION_COLUMNS = [
  ["agent_runs", "starting_project_revision", "starting_working_generation"],
  ["agent_runs", "ending_project_revision", "ending_working_generation"],
  ["agent_run_steps", "input_project_revision", "input_working_generation"],
  ["agent_run_steps", "output_project_revision", "output_working_generation"],
] as const;

/** The revisions that the columns held say nothing about working generations. */
export function renameAgentRunRevisionColumns({ db }: LocalProjectStore): void {
  for (const [table, before, after] of AGENT_RUN_GENERATION_COLUMNS) {
    if (!columnNames(db, table).has(before)) continue;
    db.exec(`ALTER TABLE ${table} RENAME COLUMN ${before} TO ${after}; UPDATE ${table} SET ${after} = NULL`);
  }
}
