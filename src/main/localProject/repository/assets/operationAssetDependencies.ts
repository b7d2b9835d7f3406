import { projectDefersAssetUploadTx } from "../projects/projectLifecycle.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { queueNeededTransfersTx } from "./neededAssets.ts";

/** An asset that an operation needs on the hosted service before it may be sent. */
export interface OperationAssetDependency {
  readonly operationId: string;
  readonly projectId: string;
  readonly assetId: string;
  readonly createdAt: number;
}

/**
 * Records the assets that an operation needs on the hosted service before it may be sent, within the caller's
 * transaction. Fails on an asset that the project doesn't know.
 */
export function insertOperationAssetDependencies(
  store: LocalProjectStore,
  operationId: string,
  projectId: string,
  assetIds: readonly string[],
  createdAt: number,
): void {
  if (assetIds.length === 0) return;
  assertKnownProjectAssets(store, projectId, assetIds);
  for (const assetId of assetIds) {
    statement(
      store,
      "INSERT INTO operation_asset_dependencies (operation_id, project_id, asset_id, created_at) VALUES (?, ?, ?, ?)",
    ).run(operationId, projectId, assetId, createdAt);
  }
  // Publication sees to the uploads of a project that no service knows yet.
  if (!projectDefersAssetUploadTx(store, projectId)) queueNeededTransfersTx(store, projectId, assetIds, createdAt);
}

/** The same for an entry that is there already, as far as the project knows the assets. */
export function addOperationAssetDependencies(
  store: LocalProjectStore,
  operationId: string,
  projectId: string,
  assetIds: readonly string[],
  createdAt: number,
): void {
  if (assetIds.length === 0) return;
  statement(
    store,
    `INSERT INTO operation_asset_dependencies (operation_id, project_id, asset_id, created_at)
     SELECT ?, project_id, asset_id, ? FROM project_assets
     WHERE project_id = ? AND asset_id IN (SELECT value FROM json_each(?))
     ON CONFLICT DO NOTHING`,
  ).run(operationId, createdAt, projectId, JSON.stringify(assetIds));
}

export function assertKnownProjectAssets(
  store: LocalProjectStore,
  projectId: string,
  assetIds: readonly string[],
): void {
  const query = statement<{ known: number }>(
    store,
    `SELECT COUNT(*) AS known FROM project_assets
     WHERE project_id = ? AND asset_id IN (SELECT value FROM json_each(?))`,
  );
  if (query.get(projectId, JSON.stringify(assetIds))?.known !== assetIds.length) {
    throw new Error(`Unknown asset dependency for project "${projectId}"`);
  }
}

/** Oldest first. */
export function getOperationAssetDependencies(
  store: LocalProjectStore,
  operationId: string,
): OperationAssetDependency[] {
  const query = statement<OperationAssetDependency>(
    store,
    `SELECT operation_id AS operationId, project_id AS projectId, asset_id AS assetId, created_at AS createdAt
     FROM operation_asset_dependencies WHERE operation_id = ? ORDER BY created_at, rowid`,
  );
  return query.all(operationId);
}
