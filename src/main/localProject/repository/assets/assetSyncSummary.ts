/*
 * Sums up how far a project's sounds are stored and transferred. One query covers the asset rows
 * and one the transfer rows, and their single result rows are merged into one object.
 */
import type { ProjectAssetSyncSummary } from "@corvane/agent";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

export function getProjectAssetSyncSummary(store: LocalProjectStore, projectId: string): ProjectAssetSyncSummary {
  // TOTAL gives 0 where SUM would give NULL for no rows. The figures aren't a partition: an 8-byte
  // copy that waits for its upload adds 8 to localCollectedBytes and nothing to the others.
  const assets = statement<Pick<ProjectAssetSyncSummary, AssetFigure>>(
    store,
    `SELECT
       TOTAL(byte_length) FILTER (WHERE storage_mode = 'collected' AND local_state = 'present') AS localCollectedBytes,
       COUNT(*) FILTER (WHERE remote_state = 'local_only') AS localOnlyCount,
       TOTAL(byte_length) FILTER (WHERE remote_state = 'local_only') AS localOnlyBytes,
       COUNT(*) FILTER (WHERE remote_state = 'available') AS cloudReadyCount,
       TOTAL(byte_length) FILTER (WHERE remote_state = 'available') AS cloudReadyBytes
     FROM project_assets WHERE project_id = ?`,
  );
  // Failed transfers of both directions share one figure.
  const transfers = statement<Omit<ProjectAssetSyncSummary, AssetFigure | "projectId">>(
    store,
    `SELECT
       COUNT(*) FILTER (WHERE direction = 'upload' AND state = 'pending') AS pendingUploadCount,
       COUNT(*) FILTER (WHERE direction = 'upload' AND state = 'active') AS activeUploadCount,
       COUNT(*) FILTER (WHERE direction = 'download' AND state = 'pending') AS pendingDownloadCount,
       COUNT(*) FILTER (WHERE direction = 'download' AND state = 'active') AS activeDownloadCount,
       COUNT(*) FILTER (WHERE state = 'failed') AS failedTransferCount
     FROM asset_transfers WHERE project_id = ?`,
  );
  // Without a GROUP BY there is always one row.
  return { projectId, ...assets.get(projectId)!, ...transfers.get(projectId)! };
}

/**
 * Divides the summary's fields between the two queries: a new field counts as a transfer figure
 * unless it is named here.
 */
type AssetFigure = "localCollectedBytes" | `${"localOnly" | "cloudReady"}${"Count" | "Bytes"}`;
