import { discoverProjectAssets, type EngineProjectSnapshot } from "@corvane/project-ops";
import type { LocalProjectStore } from "../store.ts";
import { findAssetRow } from "./assetRows.ts";
import { isSameFile, takeInAvailableAssetTx } from "./availableAssets.ts";

/**
 * The hosted service has every asset that a confirmed snapshot uses: notes that, and queues the download of what isn't on
 * this device. Runs in the caller's transaction, which fails with it when an asset turns out to be another than the one
 * known here.
 */
export function reconcileSnapshotAssets(store: LocalProjectStore, snapshot: EngineProjectSnapshot, now: number): void {
  const { projectId } = snapshot;
  for (const { asset } of discoverProjectAssets(snapshot)) {
    const known = findAssetRow(store, projectId, asset.assetId);
    if (known && !isSameFile(known, asset)) {
      throw new Error(`Remote asset metadata mismatch for "${asset.assetId}"`);
    }
    takeInAvailableAssetTx(store, projectId, asset, known, now);
  }
}
