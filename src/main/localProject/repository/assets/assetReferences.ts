/*
 * Gathers the ids of the assets whose files must stay on this device. The ids come from the
 * project's snapshots, its operation log, its open transfers, held chat attachments and the
 * holders registered in memory. The sources overlap freely, and the full collection removes the
 * duplicates at the end. An id that is left out here counts as unused, so an error in a source is
 * passed on and never answered with a shorter list.
 */
import { listHeldChatAttachmentAssetIds } from "../chats/chatAttachmentHolds.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { listHeldAssetIds } from "./assetHolders.ts";
import { extractAssetIdsFromOps } from "./referencedAssets.ts";
import { readSnapshotAssetIds } from "./snapshotAssetIds.ts";

/** All that keeps an asset's file on this device. Fails when the project's snapshots contradict themselves. */
export function collectReferencedAssetIds(
  store: LocalProjectStore,
  projectId: string,
  now: number = Date.now(),
): string[] {
  const inSnapshots = readSnapshotAssetIds(store, projectId);
  return [...new Set([...inSnapshots, ...assetIdsUsedBesideSnapshots(store, projectId, now)])];
}

/**
 * The same id may occur several times in this list.
 */
export function assetIdsUsedBesideSnapshots(store: LocalProjectStore, projectId: string, now: number): string[] {
  return [
    ...assetIdsOfUnsettledOperations(store, projectId),
    ...assetIdsOfHistory(store, projectId),
    ...assetIdsOfOpenTransfers(store, projectId),
    ...listHeldChatAttachmentAssetIds(store, projectId, now),
    ...listHeldAssetIds(projectId),
  ];
}

function assetIdsOfUnsettledOperations(store: LocalProjectStore, projectId: string): string[] {
  const query = statement<{ ops_json: string }>(
    store,
    "SELECT ops_json FROM project_operation_log WHERE project_id = ? AND status IN ('pending', 'conflict')",
  );
  // An entry that isn't valid JSON throws, which ends the whole collection.
  return query.all(projectId).flatMap(({ ops_json }) => extractAssetIdsFromOps(JSON.parse(ops_json)));
}

/**
 * Undo can bring back what the settled history names. Of a published project the hosted service has the files too, mostly:
 * one that it doesn't have stays here.
 */
function assetIdsOfHistory(store: LocalProjectStore, projectId: string): string[] {
  // Unsettled operations keep their assets in any case. A confirmed one keeps an asset that isn't
  // "available" remotely: "upload_pending" stays, for example. An "available" one stays only if
  // neither the operation nor the catalog has a remote revision and the project isn't
  // cloud-backed. Without a catalog row that lifecycle test is NULL, so only the remote state
  // counts.
  return assetIds(
    store,
    `SELECT DISTINCT dependency.asset_id FROM operation_asset_dependencies AS dependency
     JOIN project_operation_log AS log ON log.id = dependency.operation_id
     JOIN project_assets AS asset
       ON asset.project_id = dependency.project_id AND asset.asset_id = dependency.asset_id
     LEFT JOIN local_project_catalog AS catalog ON catalog.project_id = dependency.project_id
     WHERE dependency.project_id = ? AND (
       log.status IN ('pending', 'conflict')
       OR (log.status = 'confirmed' AND (
         asset.remote_state <> 'available'
         OR (log.remote_revision IS NULL AND catalog.lifecycle <> 'cloud_backed' AND catalog.remote_revision IS NULL)
       ))
     )`,
    projectId,
  );
}

/**
 * Completed and failed transfers hold nothing: their assets need another reason to stay.
 */
function assetIdsOfOpenTransfers(store: LocalProjectStore, projectId: string): string[] {
  return assetIds(
    store,
    "SELECT DISTINCT asset_id FROM asset_transfers WHERE project_id = ? AND state IN ('pending', 'active')",
    projectId,
  );
}

/**
 * The query must select asset_id and take the project id as its only parameter.
 */
function assetIds(store: LocalProjectStore, query: string, projectId: string): string[] {
  return statement<{ asset_id: string }>(store, query)
    .all(projectId)
    .map((row) => row.asset_id);
}
