/*
 * Renames a project in every place that holds its name: the catalog row, the confirmed snapshot
 * and the working snapshot. `renameLocalProject` checks the wish, settles the final name and opens
 * the transaction; `writeProjectName` does the writing and can also serve callers that have a
 * transaction of their own.
 */
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { listActiveCatalogNames, requireActiveCatalogEntry, requireCatalogEntry } from "./catalogRows.ts";
import { resolveAutoProjectName } from "./projectNames.ts";
import { requireProjectState, updateProjectState } from "./projectStateRows.ts";
import type { CatalogEntry } from "./records/catalogEntry.ts";
import type { ProjectState } from "./records/projectState.ts";
import { inTransaction, statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

export interface RenameLocalProjectInput {
  readonly projectId: string;
  readonly name: string;
}

/** Is no edit: there is nothing to undo and nothing to send. */
export function renameLocalProject(store: LocalProjectStore, input: RenameLocalProjectInput): CatalogEntry {
  const { projectId } = input;
  // Checked before the transaction begins, so a blank name touches nothing.
  if (input.name.trim() === "") throw new Error("Project name cannot be empty");
  return inTransaction(store, () => {
    const entry = requireActiveCatalogEntry(store, projectId, "rename");
    // The present name is left out, so that a project doesn't clash with itself when it is given
    // the name it has.
    const otherNames = listActiveCatalogNames(store).filter((name) => name !== entry.name);
    const name = resolveAutoProjectName(otherNames, input.name);
    // A project without a state fails here, and the transaction then undoes everything.
    writeProjectName(store, { projectId, name, state: requireProjectState(store, projectId), now: Date.now() });
    // Read again, because the stored name is the resolved one and not necessarily the one asked
    // for.
    return requireCatalogEntry(store, projectId);
  });
}

export interface ProjectNaming {
  readonly projectId: string;
  readonly name: string;
  /** Null where there is none to write the name into. */
  readonly state: ProjectState | null;
  readonly now: number;
}

/** Into the catalog and into both snapshots, within the caller's transaction. */
export function writeProjectName(store: LocalProjectStore, { projectId, name, state, now }: ProjectNaming): void {
  statement(store, "UPDATE local_project_catalog SET name = ?, updated_at = ? WHERE project_id = ?").run(
    name,
    now,
    projectId,
  );
  if (!state) return;
  // Both snapshots are written whole from `state`, so it must be current, or newer content is
  // overwritten. Both need the name: replaying the log on the confirmed one would otherwise bring
  // back the old. The working generation stays as it is.
  updateProjectState(store, projectId, {
    confirmedSnapshot: withProjectName(state.confirmedSnapshot, name),
    workingSnapshot: withProjectName(state.workingSnapshot, name),
    updatedAt: now,
  });
}

/**
 * Copies what it changes, so the snapshot that was passed in keeps its name.
 */
function withProjectName(snapshot: EngineProjectSnapshot, name: string): EngineProjectSnapshot {
  return { ...snapshot, project: { ...snapshot.project, name } };
}
