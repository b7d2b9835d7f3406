import { type AssetTransfer, type AssetTransferRow, rowToAssetTransfer } from "../records/assetTransfer.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { queueDownloadTx } from "./assetDownloads.ts";
import { collectReferencedAssetIds } from "./assetReferences.ts";
import { resetFailedUploadTransfers } from "./assetUploads.ts";

/**
 * Puts the queue in order when the worker starts. Answers the transfers that the program's end had interrupted, as they
 * were, so that the worker can remove what is left of their downloads.
 */
export function recoverActiveAssetTransfers(store: LocalProjectStore, now: number): AssetTransfer[] {
  return inTransaction(store, () => {
    const query = statement<AssetTransferRow>(
      store,
      "SELECT * FROM asset_transfers WHERE state = 'active' ORDER BY created_at",
    );
    const interrupted = query.all().map(rowToAssetTransfer);
    // An upload goes on where it stood.
    statement(
      store,
      `UPDATE asset_transfers SET state = 'pending', next_attempt_at = NULL, last_error = 'interrupted', updated_at = ?,
         bytes_transferred = CASE direction WHEN 'download' THEN 0 ELSE bytes_transferred END,
         temp_relative_path = CASE direction WHEN 'download' THEN NULL ELSE temp_relative_path END
       WHERE state = 'active'`,
    ).run(now);
    repairObsoleteProvenanceConstraintTransfersTx(store, now);
    const isUsed = usageOfAssets(store, now);
    reviveEndedTransfersTx(store, now, isUsed);
    fetchDamagedFilesTx(store, now, isUsed);
    return interrupted;
  });
}

/**
 * Takes up again what had come to an end while the asset isn't where it should be: a failed transfer in any case, any other
 * only when the project still uses the asset. Publication sees to the projects that no service knows yet.
 */
function reviveEndedTransfersTx(store: LocalProjectStore, now: number, isUsed: IsUsed): void {
  const query = statement<AssetTransferRow>(
    store,
    `SELECT transfer.* FROM asset_transfers AS transfer JOIN project_assets AS asset USING (project_id, asset_id)
     LEFT JOIN local_project_catalog AS catalog USING (project_id)
     WHERE transfer.state IN ('failed', 'cancelled', 'completed')
       AND COALESCE(catalog.lifecycle, 'cloud_backed') = 'cloud_backed'
       AND CASE transfer.direction
         WHEN 'upload' THEN asset.remote_state <> 'available' AND asset.storage_mode = 'collected'
           AND asset.local_state = 'present' AND asset.local_relative_path <> ''
         ELSE asset.remote_state = 'available' AND asset.local_state <> 'present'
       END`,
  );
  for (const transfer of query.all()) {
    const { project_id: projectId, asset_id: assetId } = transfer;
    if (transfer.state !== "failed" && !isUsed(projectId, assetId)) continue;
    if (transfer.direction === "upload") resetFailedUploadTransfers(store, [transfer], now);
    else queueDownloadTx(store, projectId, assetId, now);
  }
}

/** Earlier builds found files damaged without asking the service for them. */
function fetchDamagedFilesTx(store: LocalProjectStore, now: number, isUsed: IsUsed): void {
  const query = statement<Pick<AssetTransferRow, "project_id" | "asset_id">>(
    store,
    `SELECT project_id, asset_id FROM project_assets AS asset
     LEFT JOIN local_project_catalog AS catalog USING (project_id)
     WHERE asset.local_state = 'invalid' AND asset.remote_state = 'available'
       AND COALESCE(catalog.lifecycle, 'cloud_backed') = 'cloud_backed'
       AND NOT EXISTS (SELECT 1 FROM asset_transfers AS transfer WHERE transfer.direction = 'download'
         AND transfer.project_id = asset.project_id AND transfer.asset_id = asset.asset_id)`,
  );
  for (const { project_id: projectId, asset_id: assetId } of query.all()) {
    if (isUsed(projectId, assetId)) queueDownloadTx(store, projectId, assetId, now);
  }
}

type IsUsed = (projectId: string, assetId: string) => boolean;

/** Reads a project only once it is asked for, and once. */
function usageOfAssets(store: LocalProjectStore, now: number): IsUsed {
  const used = new Map<string, ReadonlySet<string>>();
  return (projectId, assetId) => {
    const known = used.get(projectId) ?? referencedAssets(store, projectId, now);
    used.set(projectId, known);
    return known.has(assetId);
  };
}

/** None when the project can't say. */
function referencedAssets(store: LocalProjectStore, projectId: string, now: number): ReadonlySet<string> {
  try {
    return new Set(collectReferencedAssetIds(store, projectId, now));
  } catch {
    return new Set();
  }
}

/** The hosted service once refused uploads by this name of a rule that it no longer has. */
export const OBSOLETE_GENERATED_PROVENANCE_CONSTRAINT = "project_assets_generated_provenance_shape";

export function repairObsoleteProvenanceConstraintTransfers(store: LocalProjectStore, now: number): number {
  return inTransaction(store, () => repairObsoleteProvenanceConstraintTransfersTx(store, now));
}

/** Answers how many uploads got all their tries again. */
export function repairObsoleteProvenanceConstraintTransfersTx(store: LocalProjectStore, now: number): number {
  const query = statement<AssetTransferRow>(
    store,
    `SELECT * FROM asset_transfers
     WHERE direction = 'upload' AND state = 'failed' AND instr(lower(last_error), ?) > 0`,
  );
  return resetFailedUploadTransfers(store, query.all(OBSOLETE_GENERATED_PROVENANCE_CONSTRAINT), now);
}
