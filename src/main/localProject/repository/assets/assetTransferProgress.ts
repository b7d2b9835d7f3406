import type { ProjectAsset } from "@corvane/agent";
import type { AssetTransferRow } from "../records/assetTransfer.ts";
import { parseProvenance } from "../records/projectAsset.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { readChangedAsset } from "./assetRows.ts";

// What the worker reports of a transfer that it has claimed. Meanwhile the store may have settled or cancelled it, and
// then a failure changes nothing any more.

export function prepareAssetDownload(
  store: LocalProjectStore,
  transferId: string,
  tempRelativePath: string,
  finalRelativePath: string,
  now: number,
): void {
  statement(
    store,
    `UPDATE asset_transfers SET temp_relative_path = ?, final_relative_path = ?, updated_at = ?
     WHERE id = ? AND state = 'active'`,
  ).run(tempRelativePath, finalRelativePath, now, transferId);
}

export function updateAssetTransferProgress(
  store: LocalProjectStore,
  transferId: string,
  bytesTransferred: number,
  now: number,
): void {
  statement(store, "UPDATE asset_transfers SET bytes_transferred = ?, updated_at = ? WHERE id = ?").run(
    bytesTransferred,
    now,
    transferId,
  );
}

/** Where a later attempt can go on. */
export function updateAssetTransferUploadUrl(
  store: LocalProjectStore,
  transferId: string,
  uploadUrl: string,
  now: number,
): void {
  statement(store, "UPDATE asset_transfers SET resumable_upload_id = ?, updated_at = ? WHERE id = ?").run(
    uploadUrl,
    now,
    transferId,
  );
}

/** The asset's file is in its place. What the hosted service knows of a generated sound is kept with it. */
export function completeAssetDownload(
  store: LocalProjectStore,
  transferId: string,
  finalRelativePath: string,
  generatedProvenance: unknown,
  sourceObjectKey: string | undefined,
  now: number,
): ProjectAsset {
  return inTransaction(store, () => {
    const query = statement<AssetTransferRow>(store, "SELECT * FROM asset_transfers WHERE id = ?");
    const transfer = query.get(transferId);
    if (!transfer) throw new Error(`Asset transfer "${transferId}" not found`);
    const { project_id: projectId, asset_id: assetId } = transfer;
    statement(
      store,
      `UPDATE project_assets SET local_state = 'present', local_relative_path = ?, updated_at = ?,
         generated_provenance_json = COALESCE(?, generated_provenance_json),
         remote_storage_key = COALESCE(?, remote_storage_key)
       WHERE project_id = ? AND asset_id = ?`,
    ).run(finalRelativePath, now, provenanceJson(generatedProvenance), sourceObjectKey ?? null, projectId, assetId);
    const asset = readChangedAsset(store, projectId, assetId);
    statement(
      store,
      `UPDATE asset_transfers SET state = 'completed', bytes_transferred = ?, next_attempt_at = NULL, last_error = NULL,
         updated_at = ?
       WHERE id = ?`,
    ).run(asset.byteLength, now, transferId);
    return asset;
  });
}

/** Null for one that couldn't be read again. */
function provenanceJson(provenance: unknown): string | null {
  if (provenance === undefined || provenance === null) return null;
  const json = JSON.stringify(provenance);
  try {
    parseProvenance(json);
    return json;
  } catch {
    console.warn("[local-project] Skipped an unknown kind of provenance from the hosted service");
    return null;
  }
}

/** The transfer goes on once somebody has signed in. */
export function pauseAssetTransferForAuth(store: LocalProjectStore, transferId: string, now: number): void {
  statement(
    store,
    `UPDATE asset_transfers SET state = 'pending', last_error = 'auth_required', next_attempt_at = NULL, updated_at = ?
     WHERE id = ? AND state = 'active'`,
  ).run(now, transferId);
}

interface AssetTransferFailure {
  readonly transferId: string;
  readonly error: string;
  readonly nextAttemptAt: number;
  /** The hosted service no longer knows where the upload stood. */
  readonly clearResumableUpload: boolean;
  /**
   * False for a request that got no answer: a computer may be offline for days, and the transfer must still be there when
   * it isn't. Otherwise it has failed for good once all its attempts are used up.
   */
  readonly countsAsAttempt?: boolean;
}

export function retryAssetTransfer(store: LocalProjectStore, failure: AssetTransferFailure, now: number): void {
  const { transferId, error, nextAttemptAt, clearResumableUpload, countsAsAttempt = true } = failure;
  statement(
    store,
    `UPDATE asset_transfers SET
       attempt_count = attempt_count + @attempts,
       state = CASE WHEN attempt_count + @attempts >= max_attempts THEN 'failed' ELSE 'pending' END,
       last_error = @error,
       next_attempt_at = @nextAttemptAt,
       resumable_upload_id = CASE WHEN @clearResumableUpload THEN NULL ELSE resumable_upload_id END,
       updated_at = @now
     WHERE id = @transferId AND state = 'active'`,
  ).run({
    transferId,
    error,
    nextAttemptAt,
    clearResumableUpload: clearResumableUpload ? 1 : 0,
    attempts: countsAsAttempt ? 1 : 0,
    now,
  });
}
