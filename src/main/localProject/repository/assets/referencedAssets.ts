/*
 * Gives the sorted ids of the assets a snapshot uses, and passes on the counterpart for
 * operations.
 */
import { discoverProjectAssets, type EngineProjectSnapshot } from "@corvane/project-ops";

export { extractProjectAssetIdsFromOperations as extractAssetIdsFromOps } from "@corvane/project-ops";

export function extractAssetIdsFromSnapshot(snapshot: EngineProjectSnapshot): string[] {
  return discoverProjectAssets(snapshot)
    .map(({ asset }) => asset.assetId)
    .sort();
}
