/*
 * Fetches the missing sounds of a project, copies its files into a new folder and stores the copy
 * from there. Copying takes time, so it runs in a loop that starts over when the source has been
 * edited meanwhile. `assets` outlives the passes, so each one copies only what the earlier ones
 * haven't.
 */
import type { DuplicatedLocalProject } from "@corvane/agent";
import { resolveProjectRoot } from "../../assetFiles/assetPaths.ts";
import { bringMissingAssets } from "../assets/missingAssets.ts";
import type { NewProjectAsset } from "../assets/newProjectAsset.ts";
import { extractAssetIdsFromSnapshot } from "../assets/referencedAssets.ts";
import { soundName } from "../assets/soundName.ts";
import { getProjectState } from "../projectState.ts";
import type { LocalProjectStore } from "../store.ts";
import { requireActiveCatalogEntry } from "./catalogRows.ts";
import { copyCollectedAssetsForDuplicate } from "./duplicatedAssets.ts";
import { generateLocalProjectId, storeNewLocalProject } from "./newLocalProject.ts";
import { withNewProjectFolder } from "./newProjectFolder.ts";
import { remapSnapshotProjectId } from "./projectCopy.ts";

interface DuplicateLocalProjectInput {
  readonly sourceProjectId: string;
  readonly name?: string;
  readonly newProjectId?: string;
  readonly ownerUserId?: string;
  readonly asOfNow?: boolean;
}

/**
 * Copies a project as the user sees it, with its sounds. Those that aren't on this device are fetched first, and there is no
 * copy without them, unless the hosted service has lost them too. History and chats stay behind.
 */
export async function duplicateLocalProject(
  store: LocalProjectStore,
  input: DuplicateLocalProjectInput,
): Promise<DuplicatedLocalProject> {
  const { sourceProjectId } = input;
  const source = requireActiveCatalogEntry(store, sourceProjectId, "duplicate");
  const projectId = generateLocalProjectId(input.newProjectId);
  const projectRoot = resolveProjectRoot(store.projectsBaseDir, projectId);
  const readSource = () => {
    const state = getProjectState(store, sourceProjectId);
    if (!state) throw new Error(`Project state not found for "${sourceProjectId}"`);
    return state;
  };
  // Read before the first await, so with `asOfNow` the copy shows the source as it was at the
  // moment of the call.
  const asked = readSource();
  await bringMissingAssets(store, sourceProjectId, extractAssetIdsFromSnapshot(asked.workingSnapshot));

  return withNewProjectFolder(projectRoot, async () => {
    const assets: NewProjectAsset[] = [];
    for (;;) {
      const { workingSnapshot: snapshot, workingGeneration: sourceGeneration } = input.asOfNow ? asked : readSource();
      const referencedAssetIds = new Set(extractAssetIdsFromSnapshot(snapshot));
      const copied = new Set(assets.map(({ asset_id }) => asset_id));
      // A sound held by a chat attachment comes along only if the snapshot plays it too. Any other
      // is wanted even if nothing plays it.
      const isWanted = (id: string, isAttachment: boolean) =>
        !copied.has(id) && (!isAttachment || referencedAssetIds.has(id));
      assets.push(...(await copyCollectedAssetsForDuplicate(store, sourceProjectId, projectId, isWanted)));
      // The project may have been edited while its sounds were copied, and play others by now.
      if (!input.asOfNow && readSource().workingGeneration !== sourceGeneration) continue;
      // There is no await between the check of the generation and this call, so no other code on
      // this thread can edit the source in between.
      const created = storeNewLocalProject(store, {
        projectId,
        requestedName: input.name ?? `${source.name} Copy`,
        buildSnapshot: (name) => remapSnapshotProjectId(snapshot, projectId, name),
        description: source.description,
        ownerUserId: input.ownerUserId ?? source.ownerUserId,
        assets,
        now: Date.now(),
      });
      // Goes by the files that were really copied, not by what the rows of the source claim. If
      // the snapshot refers to two sounds and one was copied, the other is named here.
      const present = new Set(assets.map(({ asset_id }) => asset_id));
      const missingSounds = [...referencedAssetIds]
        .filter((id) => !present.has(id))
        .map((id) => soundName(snapshot, id));
      return { ...created, sourceGeneration, ...(missingSounds.length > 0 && { missingSounds }) };
    }
  });
}
