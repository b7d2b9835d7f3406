/*
 * Makes a new local project from the working snapshot of an existing one, under a project id of
 * its own. The snapshot is read once, before the asset files are copied, and that one reading
 * yields both the asset ids to copy and the content that is stored. The catalog entry and the
 * state are looked up first, so a missing state ends the call before directories are made.
 */
import type { CreatedLocalProject } from "@corvane/agent";
import { ensureProjectSubdirectories, resolveProjectRoot } from "../assetFiles/assetPaths.ts";
import { requireActiveCatalogEntry } from "./catalogRows.ts";
import { copyCollectedAssetsForDuplicate } from "./duplicatedAssets.ts";
import { generateLocalProjectId, storeNewLocalProject } from "./newLocalProject.ts";
import { remapSnapshotProjectId } from "./projectCopy.ts";
import { getProjectState } from "./projectState.ts";
import { extractAssetIdsFromSnapshot } from "./referencedAssets.ts";
import type { LocalProjectStore } from "./store.ts";

export interface DuplicateLocalProjectInput {
  readonly sourceProjectId: string;
  readonly name?: string;
  readonly newProjectId?: string;
  readonly ownerUserId?: string;
}

/** Copies a project as the user sees it, with the files that are on this device. History and chats stay behind. */
export async function duplicateLocalProject(
  store: LocalProjectStore,
  input: DuplicateLocalProjectInput,
): Promise<CreatedLocalProject> {
  const { sourceProjectId } = input;
  const source = requireActiveCatalogEntry(store, sourceProjectId, "duplicate");
  const state = getProjectState(store, sourceProjectId);
  if (!state) throw new Error(`Project state not found for "${sourceProjectId}"`);
  const now = Date.now();
  const projectId = generateLocalProjectId(input.newProjectId);
  // Has to come before the copying, which is given the same project id for its target.
  ensureProjectSubdirectories(resolveProjectRoot(store.projectsBaseDir, projectId));
  const referencedAssetIds = new Set(extractAssetIdsFromSnapshot(state.workingSnapshot));
  const assets = await copyCollectedAssetsForDuplicate(store, sourceProjectId, projectId, referencedAssetIds);
  return storeNewLocalProject(store, {
    projectId,
    requestedName: input.name ?? `${source.name} Copy`,
    // The snapshot carries the project's name too, so it is built from the name that storing
    // passes in, not from the requested one.
    buildSnapshot: (name) => remapSnapshotProjectId(state.workingSnapshot, projectId, name),
    description: source.description,
    ownerUserId: input.ownerUserId ?? source.ownerUserId,
    assets,
    now,
  });
}
