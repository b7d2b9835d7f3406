import type { LocalProjectStore } from "../store.ts";
import { queueDownloadTx } from "./assetDownloads.ts";
import { findAssetRow } from "./assetRows.ts";

/**
 * Sees to it that the files of the given assets are on this device. Fails with their number when some can't be fetched now.
 * Answers those that are nowhere any more.
 */
export async function bringMissingAssets(
  store: LocalProjectStore,
  projectId: string,
  assetIds: readonly string[],
): Promise<string[]> {
  const lost: string[] = [];
  let unreachable = 0;
  for (const assetId of assetIds) {
    const asset = findAssetRow(store, projectId, assetId);
    if (asset?.local_state === "present") continue;
    if (asset?.remote_state !== "available") {
      lost.push(assetId);
      continue;
    }
    queueDownloadTx(store, projectId, assetId, Date.now());
    const outcome = (await store.fetchAsset?.(projectId, assetId)) ?? "unreachable";
    if (outcome === "gone") lost.push(assetId);
    if (outcome === "unreachable") unreachable += 1;
  }
  if (unreachable > 0) {
    const sounds = unreachable === 1 ? "1 sound isn't" : `${unreachable} sounds aren't`;
    throw new Error(`${sounds} on this device yet and can't be downloaded now`);
  }
  return lost;
}
