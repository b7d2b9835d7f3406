import type { ProjectAssetRow } from "../records/projectAsset.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { queueDownloadTx } from "./assetDownloads.ts";
import { promoteLocalOnlyAssetUploadsTx } from "./assetUploads.ts";

/**
 * Sees to it that assets get where they are needed, within the caller's transaction: to the hosted service, without which
 * no operation that names them is ever sent, or to this device. A transfer that had been given up is taken up again.
 */
export function queueNeededTransfersTx(
  store: LocalProjectStore,
  projectId: string,
  assetIds: readonly string[],
  now: number,
): void {
  const query = statement<ProjectAssetRow>(
    store,
    `SELECT * FROM project_assets WHERE project_id = ? AND asset_id IN (SELECT value FROM json_each(?))
       AND storage_mode = 'collected' AND (remote_state <> 'available' OR local_state <> 'present')`,
  );
  for (const asset of query.all(projectId, JSON.stringify(assetIds))) {
    const { asset_id: assetId, local_relative_path: localRelativePath } = asset;
    if (asset.remote_state === "available") queueDownloadTx(store, projectId, assetId, now);
    else if (asset.local_state === "present" && localRelativePath) {
      promoteLocalOnlyAssetUploadsTx(store, projectId, [{ assetId, localRelativePath }], now);
    }
  }
}
