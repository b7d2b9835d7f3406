/*
 * Reads and changes the asset rows of projects and keeps the transfers in step with them. The
 * reads turn rows into ProjectAsset objects, with marks worked out from other tables. The changes
 * that also concern a transfer run in one transaction, so that an asset's state and its upload or
 * download can't part when a step fails. Those that return the asset first require its row, then
 * update it, and read it back last.
 */
import type { AssetRemoteState, ListedProjectAsset, ProjectAsset } from "@corvane/agent";
import { type ProjectAssetRow, rowToProjectAsset } from "../records/projectAsset.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { queueDownloadTx } from "./assetDownloads.ts";
import { findAssetRow, readChangedAsset, requireAssetRow, withReadableProvenance } from "./assetRows.ts";
import { completeUploadTx } from "./assetUploads.ts";

/**
 * Works only in a query that names project_assets "asset". A missing file whose download has
 * failed gives 1; one whose download is still pending gives 0, and so does a present file,
 * whatever became of an earlier download.
 */
const IS_GIVEN_UP = `asset.local_state <> 'present' AND EXISTS (SELECT 1 FROM asset_transfers AS transfer
  WHERE transfer.project_id = asset.project_id AND transfer.asset_id = asset.asset_id
    AND transfer.direction = 'download' AND transfer.state = 'failed')`;
type ToldAssetRow = ProjectAssetRow & { readonly is_given_up: 0 | 1 };

/**
 * Spreading 0 adds nothing, so isGivenUp is either true or absent, never false.
 */
const toldAsset = (row: ToldAssetRow): ProjectAsset => ({
  ...rowToProjectAsset(row),
  ...(row.is_given_up && { isGivenUp: true }),
});

/**
 * Answers null for an asset that the project doesn't have. Unlike the list, it throws when the
 * stored provenance can't be read.
 */
export function getProjectAsset(store: LocalProjectStore, projectId: string, assetId: string): ProjectAsset | null {
  const query = statement<ToldAssetRow>(
    store,
    `SELECT *, ${IS_GIVEN_UP} AS is_given_up FROM project_assets AS asset WHERE project_id = ? AND asset_id = ?`,
  );
  const row = query.get(projectId, assetId);
  return row ? toldAsset(row) : null;
}

/** The oldest first. */
export function listProjectAssets(store: LocalProjectStore, projectId: string): ListedProjectAsset[] {
  // The asset_id settles the order of assets created in the same millisecond, so that the list
  // doesn't change between two calls.
  const query = statement<ToldAssetRow & { readonly is_attached: 0 | 1 }>(
    store,
    `SELECT *, ${IS_GIVEN_UP} AS is_given_up, EXISTS (SELECT 1 FROM chat_attachments AS hold
         WHERE hold.project_id = asset.project_id AND hold.asset_id = asset.asset_id) AS is_attached
     FROM project_assets AS asset WHERE project_id = ? ORDER BY created_at, asset_id`,
  );
  // Goes before the conversion, since rowToProjectAsset would throw on a single unreadable
  // provenance and take the whole list with it.
  return withReadableProvenance(query.all(projectId)).map((row) => ({
    ...toldAsset(row),
    ...(row.is_attached && { chatAttachment: true }),
  }));
}

/** Any project's copy of some bytes, the one changed last. */
export function findPresentCollectedAssetByContentHash(
  store: LocalProjectStore,
  contentHash: string,
): ProjectAsset | null {
  // The comparison with the empty string also drops rows whose path is NULL, so a match always
  // comes with a path.
  const query = statement<ProjectAssetRow>(
    store,
    `SELECT * FROM project_assets
     WHERE content_hash = ? AND local_state = 'present' AND local_relative_path <> ''
     ORDER BY updated_at DESC LIMIT 1`,
  );
  const [row] = withReadableProvenance(query.all(contentHash));
  return row ? rowToProjectAsset(row) : null;
}

/** The file isn't what it was. The hosted service may have it as it should be. */
export function markProjectAssetInvalid(store: LocalProjectStore, projectId: string, assetId: string): void {
  // The mark and the download belong together: if queueing fails, the asset isn't left marked as
  // invalid without one.
  inTransaction(store, () => {
    const now = Date.now();
    statement(
      store,
      "UPDATE project_assets SET local_state = 'invalid', updated_at = ? WHERE project_id = ? AND asset_id = ?",
    ).run(now, projectId, assetId);
    // A download makes sense only where the service has the bytes. For an unknown asset the update
    // changes no row and nothing is queued.
    if (findAssetRow(store, projectId, assetId)?.remote_state === "available") {
      queueDownloadTx(store, projectId, assetId, now);
    }
  });
}

/** The right file is in its place again. */
export function markProjectAssetPresent(store: LocalProjectStore, projectId: string, assetId: string): void {
  // Changes only an asset that was marked invalid; a missing one stays missing, as this statement
  // sets no path for it.
  statement(
    store,
    `UPDATE project_assets SET local_state = 'present', updated_at = ?
     WHERE project_id = ? AND asset_id = ? AND local_state = 'invalid'`,
  ).run(Date.now(), projectId, assetId);
}

/**
 * Sets the remote state alone and leaves the storage key as it was; completeAssetUpload writes
 * both.
 */
export function updateProjectAssetRemoteState(
  store: LocalProjectStore,
  projectId: string,
  assetId: string,
  remoteState: AssetRemoteState,
): ProjectAsset {
  return inTransaction(store, () => {
    const now = Date.now();
    // Without this, an unknown asset would pass the update unnoticed, as it would just match no
    // row.
    requireAssetRow(store, projectId, assetId);
    statement(
      store,
      "UPDATE project_assets SET remote_state = ?, updated_at = ? WHERE project_id = ? AND asset_id = ?",
    ).run(remoteState, now, projectId, assetId);
    // Any other state, such as "failed", leaves the transfers untouched here.
    if (remoteState === "available") completeUploadTx(store, projectId, assetId, now);
    return readChangedAsset(store, projectId, assetId);
  });
}

/** The hosted service has the asset's bytes now. */
export function completeAssetUpload(
  store: LocalProjectStore,
  projectId: string,
  assetId: string,
  remoteStorageKey: string,
): ProjectAsset {
  return inTransaction(store, () => {
    const now = Date.now();
    requireAssetRow(store, projectId, assetId);
    statement(
      store,
      `UPDATE project_assets SET remote_state = 'available', remote_storage_key = ?, updated_at = ?
       WHERE project_id = ? AND asset_id = ?`,
    ).run(remoteStorageKey, now, projectId, assetId);
    completeUploadTx(store, projectId, assetId, now);
    return readChangedAsset(store, projectId, assetId);
  });
}
