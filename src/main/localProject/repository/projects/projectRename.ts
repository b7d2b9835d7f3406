import type { CatalogEntry, ProjectState } from "@corvane/agent";
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { requireProjectState, updateProjectState } from "../projectStateRows.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { listActiveCatalogNames, requireActiveCatalogEntry, requireCatalogEntry } from "./catalogRows.ts";
import { isLocalFirstLifecycle, projectLifecycleTx } from "./projectLifecycle.ts";
import { resolveAutoProjectName } from "./projectNames.ts";

interface RenameLocalProjectInput {
  readonly projectId: string;
  readonly name: string;
}

/** Is no edit: there is nothing to undo and nothing to send. */
export function renameLocalProject(store: LocalProjectStore, input: RenameLocalProjectInput): CatalogEntry {
  const { projectId } = input;
  if (input.name.trim() === "") throw new Error("Project name cannot be empty");
  return inTransaction(store, () => {
    const entry = requireActiveCatalogEntry(store, projectId, "rename");
    const otherNames = listActiveCatalogNames(store).filter((name) => name !== entry.name);
    const name = resolveAutoProjectName(otherNames, input.name);
    writeProjectName(store, { projectId, name, state: requireProjectState(store, projectId), now: Date.now() });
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

/**
 * The operations as they are to be applied: an edit, such as one of the agent's, may name the project too. No two projects
 * that this device holds all there is of have the same name.
 */
export function withFreeProjectName(
  store: LocalProjectStore,
  projectId: string,
  ops: readonly ProjectOperation[],
): readonly ProjectOperation[] {
  if (!ops.some(namesProject) || !isLocalFirstLifecycle(projectLifecycleTx(store, projectId))) return ops;
  const { name: current } = requireCatalogEntry(store, projectId);
  const otherNames = listActiveCatalogNames(store).filter((name) => name !== current);
  return ops.map((op) =>
    namesProject(op)
      ? { ...op, updates: { ...op.updates, name: resolveAutoProjectName(otherNames, op.updates.name) } }
      : op,
  );
}

function namesProject(op: ProjectOperation): op is Extract<ProjectOperation, { type: "project.update" }> {
  return op.type === "project.update" && op.updates.name !== undefined;
}

/** The catalog has the name that the page shows. The hosted service's list brings those of its projects. */
export function writeEditedNameToCatalog(store: LocalProjectStore, projectId: string, name: string, now: number): void {
  if (isLocalFirstLifecycle(projectLifecycleTx(store, projectId))) writeCatalogName(store, projectId, name, now);
}

function writeCatalogName(store: LocalProjectStore, projectId: string, name: string, now: number): void {
  const update = statement(store, "UPDATE local_project_catalog SET name = ?, updated_at = ? WHERE project_id = ?");
  update.run(name, now, projectId);
}

/** Into the catalog and into both snapshots, within the caller's transaction. */
export function writeProjectName(store: LocalProjectStore, { projectId, name, state, now }: ProjectNaming): void {
  writeCatalogName(store, projectId, name, now);
  if (!state) return;
  updateProjectState(store, projectId, {
    confirmedSnapshot: withProjectName(state.confirmedSnapshot, name),
    workingSnapshot: withProjectName(state.workingSnapshot, name),
    updatedAt: now,
  });
  renameInPendingEdits(store, projectId, name);
}

/**
 * An edit, such as one of the agent's, may have named the project too, and would bring that name back with the next
 * replay. Edits that go to the hosted service stay as they are: there, the new name is to follow as an edit of its own.
 */
function renameInPendingEdits(store: LocalProjectStore, projectId: string, name: string): void {
  if (!isLocalFirstLifecycle(projectLifecycleTx(store, projectId))) return;
  const rename = (op: ProjectOperation): ProjectOperation =>
    namesProject(op) ? { ...op, updates: { ...op.updates, name } } : op;
  for (const { id, ops } of loadPendingOperationsForFold(store, projectId)) {
    const renamed = ops.map(rename);
    if (renamed.every((op, index) => op === ops[index])) continue;
    statement(store, "UPDATE project_operation_log SET ops_json = ? WHERE id = ?").run(JSON.stringify(renamed), id);
  }
}

function withProjectName(snapshot: EngineProjectSnapshot, name: string): EngineProjectSnapshot {
  return { ...snapshot, project: { ...snapshot.project, name } };
}
