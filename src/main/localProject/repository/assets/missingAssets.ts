import { existsSync } from "node:fs";
import { resolvePathWithinRoot, resolveProjectRoot } from "../../assetFiles/assetPaths.ts";
import type { ProjectAssetRow } from "../records/projectAsset.ts";
import type { LocalProjectStore } from "../store.ts";
import { queueDownloadTx } from "./assetDownloads.ts";
import { findAssetRow } from "./assetRows.ts";
import { markProjectAssetInvalid } from "./projectAssets.ts";

/**
 * Sees to it that the files of the given assets are on this device. Fails with their number when some can't be fetched now.
 * Those that are nowhere any more stay missing.
 */
export async function bringMissingAssets(
  store: LocalProjectStore,
  projectId: string,
  assetIds: readonly string[],
): Promise<void> {
  let unreachable = 0;
  for (const assetId of assetIds) {
    const asset = findAssetRow(store, projectId, assetId);
    if (asset?.remote_state !== "available" || isHere(store, asset)) continue;
    // What counts as present isn't fetched.
    if (asset.local_state === "present") markProjectAssetInvalid(store, projectId, assetId);
    else queueDownloadTx(store, projectId, assetId, Date.now());
    const outcome = (await store.fetchAsset?.(projectId, assetId)) ?? "unreachable";
    if (outcome === "unreachable") unreachable += 1;
  }
  if (unreachable > 0) {
    const sounds = unreachable === 1 ? "1 sound isn't" : `${unreachable} sounds aren't`;
    throw new Error(`${sounds} on this device yet and can't be downloaded now`);
  }
}

/** The store calls a file "present" also when somebody has deleted it. */
function isHere(store: LocalProjectStore, asset: ProjectAssetRow | undefined): boolean {
  if (asset?.local_state !== "present") return false;
  const { project_id, storage_mode, local_relative_path: path } = asset;
  if (storage_mode !== "collected" || !path) return true;
  return existsSync(resolvePathWithinRoot(resolveProjectRoot(store.projectsBaseDir, project_id), path));
}
