import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import type { DuplicatedLocalProject } from "@corvane/agent";
import { ensureProjectSubdirectories, resolveProjectRoot } from "../../assetFiles/assetPaths.ts";
import { bringMissingAssets } from "../assets/missingAssets.ts";
import { extractAssetIdsFromSnapshot } from "../assets/referencedAssets.ts";
import { soundName } from "../assets/soundName.ts";
import { getProjectState } from "../projectState.ts";
import type { LocalProjectStore } from "../store.ts";
import { applyAllLocalWork, type LocalWorkApplied } from "../sync/allLocalWork.ts";
import { requireActiveCatalogEntry } from "./catalogRows.ts";
import { copyCollectedAssetsForDuplicate } from "./duplicatedAssets.ts";
import { generateLocalProjectId, storeNewLocalProject } from "./newLocalProject.ts";
import { remapSnapshotProjectId } from "./projectCopy.ts";

export interface DuplicateLocalProjectInput {
  readonly sourceProjectId: string;
  readonly name?: string;
  readonly newProjectId?: string;
  readonly ownerUserId?: string;
  /** Also what is in conflict, on top of what the hosted service has. Otherwise the copy is what the user sees. */
  readonly withAllLocalWork?: boolean;
}

/**
 * Copies a project with its sounds. Those that aren't on this device are fetched first, and there is no copy without them,
 * unless the hosted service has lost them too. History and chats stay behind.
 */
export async function duplicateLocalProject(
  store: LocalProjectStore,
  input: DuplicateLocalProjectInput,
): Promise<DuplicatedLocalProject> {
  const { sourceProjectId } = input;
  const source = requireActiveCatalogEntry(store, sourceProjectId, "duplicate");
  const { snapshot: wanted } = readContent(store, input);
  const projectId = generateLocalProjectId(input.newProjectId);
  const projectRoot = resolveProjectRoot(store.projectsBaseDir, projectId);
  const lost = await bringMissingAssets(store, sourceProjectId, extractAssetIdsFromSnapshot(wanted));

  // The project may have been edited while its sounds were on their way.
  const { snapshot, dropped } = readContent(store, input);
  const existedBefore = existsSync(projectRoot);
  try {
    ensureProjectSubdirectories(projectRoot);
    const referencedAssetIds = new Set(extractAssetIdsFromSnapshot(snapshot));
    const assets = await copyCollectedAssetsForDuplicate(store, sourceProjectId, projectId, referencedAssetIds);
    const created = storeNewLocalProject(store, {
      projectId,
      requestedName: input.name ?? `${source.name} Copy`,
      buildSnapshot: (name) => remapSnapshotProjectId(snapshot, projectId, name),
      description: source.description,
      ownerUserId: input.ownerUserId ?? source.ownerUserId,
      assets,
      now: Date.now(),
    });
    const missingSounds = lost.filter((id) => referencedAssetIds.has(id)).map((id) => soundName(snapshot, id));
    return {
      ...created,
      ...(dropped.length > 0 && { droppedOperations: dropped }),
      ...(missingSounds.length > 0 && { missingSounds }),
    };
  } catch (error) {
    if (!existedBefore) await rm(projectRoot, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

function readContent(
  store: LocalProjectStore,
  { sourceProjectId, withAllLocalWork = false }: DuplicateLocalProjectInput,
): LocalWorkApplied {
  const state = getProjectState(store, sourceProjectId);
  if (!state) throw new Error(`Project state not found for "${sourceProjectId}"`);
  return withAllLocalWork ? applyAllLocalWork(store, state) : { snapshot: state.workingSnapshot, dropped: [] };
}
