import type { ProjectState } from "@corvane/agent";
import { requireConfirmedRevision, requireWorkingGeneration } from "@corvane/project-ops";
import { parseStoredSnapshot } from "./storedSnapshot.ts";

/**
 * Where the working snapshot comes from: the confirmed one and the pending operations, or only from what is stored, since
 * an older program's pending operations no longer give it.
 */
export type ReplayBasis = "confirmed" | "stored_snapshot";

export interface ProjectStateRow {
  readonly project_id: string;
  readonly confirmed_revision: number;
  readonly confirmed_snapshot_json: string | Buffer;
  readonly working_snapshot_json: string | Buffer;
  readonly working_generation: number;
  readonly updated_at: number;
}

/** Fails on what the rest of the program couldn't work with. */
export function rowToProjectState(row: ProjectStateRow): ProjectState {
  return {
    projectId: row.project_id,
    confirmedRevision: requireConfirmedRevision(row.confirmed_revision),
    confirmedSnapshot: parseStoredSnapshot(row.confirmed_snapshot_json),
    workingSnapshot: parseStoredSnapshot(row.working_snapshot_json),
    workingGeneration: requireWorkingGeneration(row.working_generation),
    updatedAt: row.updated_at,
  };
}
