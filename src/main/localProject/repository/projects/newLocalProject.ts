/*
 * Stores a new project's state, assets and catalog row inside one transaction. The name has to be
 * settled first, because the snapshot is built from it and the catalog row gets the same one. The
 * catalog entry is read back from the store at the end and returned with the inserted state.
 */
import { randomUUID } from "node:crypto";
import type { CreatedLocalProject } from "@corvane/agent";
import { type EngineProjectSnapshot, ZERO_CONFIRMED_REVISION } from "@corvane/project-ops";
import { insertNewProjectAsset, type NewProjectAsset } from "../assets/newProjectAsset.ts";
import { buildSeedProjectStateRecord } from "../projectSeed.ts";
import { insertProjectState } from "../projectStateRows.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { insertCatalogEntry, listActiveCatalogNames, requireCatalogEntry } from "./catalogRows.ts";
import { resolveAutoProjectName } from "./projectNames.ts";

interface NewLocalProject {
  readonly projectId: string;
  /** Without one, or with an empty one, the project is an untitled one. */
  readonly requestedName: string | null | undefined;
  /**
   * A function and not a finished snapshot, because the name that goes into it is known only
   * within the transaction.
   */
  readonly buildSnapshot: (name: string) => EngineProjectSnapshot;
  readonly description: string | null;
  readonly ownerUserId: string | null;
  readonly assets: readonly NewProjectAsset[];
  readonly now: number;
}

/** The last step of making a project. Its name is chosen only now, since another one may have taken it in the meantime. */
export function storeNewLocalProject(store: LocalProjectStore, project: NewLocalProject): CreatedLocalProject {
  const { projectId, requestedName, description, ownerUserId, now } = project;
  return inTransaction(store, () => {
    // With "Song" among the names in use, a requested "Song" becomes "Song (2)" here, and that is
    // the name the snapshot and the catalog get.
    const name = resolveAutoProjectName(listActiveCatalogNames(store), requestedName);
    const seed = buildSeedProjectStateRecord(project.buildSnapshot(name), ZERO_CONFIRMED_REVISION, now);
    const state = insertProjectState(store, seed);
    for (const asset of project.assets) insertNewProjectAsset(store, projectId, asset, now);
    insertCatalogEntry(store, {
      projectId,
      lifecycle: "local_only",
      name,
      description,
      ownerUserId,
      remoteRevision: null,
      createdAt: now,
      updatedAt: now,
      openedAt: now,
    });
    return { catalog: requireCatalogEntry(store, projectId), state };
  });
}

export function generateLocalProjectId(requested?: string | null): string {
  // A blank request counts as none: "  " trims to an empty string, which || passes over in favour
  // of a random UUID, where ?? would keep it.
  return requested?.trim() || randomUUID();
}
