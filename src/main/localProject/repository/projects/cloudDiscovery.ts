import type { CatalogEntry } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { readProjectState } from "../projectStateRows.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { getCatalogProject, insertCatalogEntry, listActiveCatalogNames, requireCatalogEntry } from "./catalogRows.ts";
import { localFirstLifecycleSql } from "./projectLifecycle.ts";
import { resolveConflictFreeName } from "./projectNames.ts";
import { type ProjectNaming, writeProjectName } from "./projectRename.ts";

/** A project as the hosted service lists it. What is absent or null leaves what is known here. */
interface MergeCloudBackedDiscoveryInput {
  readonly projectId: string;
  readonly name: string;
  readonly description?: string | null;
  readonly ownerUserId?: string | null;
  readonly remoteRevision?: number | null;
  readonly updatedAt?: number;
}

/** The service has no say over a project that is archived here, or that this device holds all there is of. */
export function mergeCloudBackedDiscovery(
  store: LocalProjectStore,
  input: MergeCloudBackedDiscoveryInput,
): CatalogEntry {
  const { projectId, updatedAt = Date.now() } = input;
  const name = input.name.trim();
  return inTransaction(store, () => {
    const known = getCatalogProject(store, projectId);
    if (known && known.lifecycle !== "cloud_backed") return known;
    const details = {
      name,
      description: input.description ?? known?.description ?? null,
      ownerUserId: input.ownerUserId ?? known?.ownerUserId ?? null,
      remoteRevision: input.remoteRevision ?? known?.remoteRevision ?? null,
      updatedAt,
    };
    if (known) {
      statement(
        store,
        `UPDATE local_project_catalog SET name = @name, description = @description, owner_user_id = @ownerUserId,
           remote_revision = @remoteRevision, updated_at = @updatedAt
         WHERE project_id = @projectId`,
      ).run({ ...details, projectId });
    } else {
      const entry = { ...details, projectId, lifecycle: "cloud_backed", createdAt: updatedAt, openedAt: null } as const;
      insertCatalogEntry(store, entry);
    }
    if (name !== "") suffixCollidingLocalFirstNames(store, { ...details, projectId });
    return requireCatalogEntry(store, projectId);
  });
}

/** A project that was renamed on another device is called so in the list, too. */
export function takeInCloudName(
  store: LocalProjectStore,
  before: EngineProjectSnapshot,
  { projectId, project: { name } }: EngineProjectSnapshot,
): void {
  if (name === before.project.name || !getCatalogProject(store, projectId)) return;
  mergeCloudBackedDiscovery(store, { projectId, name });
}

/** The cloud project keeps its name, and those of its account on this device that are called the same get numbers. */
function suffixCollidingLocalFirstNames(
  store: LocalProjectStore,
  cloud: Pick<CatalogEntry, "projectId" | "name" | "ownerUserId" | "updatedAt">,
): void {
  const query = statement<{ project_id: string; name: string }>(
    store,
    `SELECT project_id, name FROM local_project_catalog
     WHERE project_id <> @projectId AND ${localFirstLifecycleSql("lifecycle")}
       AND COALESCE(owner_user_id = @ownerUserId, 1) ORDER BY created_at, project_id`,
  );
  const { projectId, ownerUserId, name: cloudName, updatedAt: now } = cloud;
  const colliding = query.all({ projectId, ownerUserId }).filter(({ name }) => name.trim() === cloudName);
  if (colliding.length === 0) return;
  const usedNames = listActiveCatalogNames(store);
  for (const { project_id: collidingId } of colliding) {
    const name = resolveConflictFreeName(cloudName, usedNames);
    usedNames.push(name);
    writeNameWherePossible(store, { projectId: collidingId, name, now });
  }
}

/** One damaged project must not keep the others from appearing in the list. */
function writeNameWherePossible(store: LocalProjectStore, naming: Omit<ProjectNaming, "state">): void {
  const { projectId } = naming;
  try {
    inTransaction(store, () => writeProjectName(store, { ...naming, state: readProjectState(store, projectId) }));
  } catch (error) {
    console.debug(`[local-project] left the name in the snapshots of project "${projectId}" as it was:`, error);
    writeProjectName(store, { ...naming, state: null });
  }
}
