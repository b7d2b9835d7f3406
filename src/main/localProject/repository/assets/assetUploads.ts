import { randomUUID } from "node:crypto";
import { DEFAULT_MAX_ATTEMPTS } from "@corvane/agent";
import type { AssetTransferRow } from "../records/assetTransfer.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { reviveEntriesWaitingFor } from "../sync/outboxReports.ts";
import { findAssetRow } from "./assetRows.ts";

// The upload queue, as others use it within their own transactions.

interface UploadTransferInput {
  readonly projectId: string;
  readonly assetId: string;
  /** Otherwise a random one. */
  readonly transferId?: string;
  readonly tempRelativePath: string | null;
  readonly finalRelativePath: string;
  readonly now: number;
}

/** Queues an asset that has no upload row yet. */
export function insertUploadTransferTx(store: LocalProjectStore, input: UploadTransferInput): void {
  const { projectId, assetId, transferId = randomUUID(), tempRelativePath, finalRelativePath, now } = input;
  statement(
    store,
    `INSERT INTO asset_transfers (
       id, project_id, asset_id, direction, state, max_attempts, temp_relative_path, final_relative_path,
       created_at, updated_at
     ) VALUES (?, ?, ?, 'upload', 'pending', ${DEFAULT_MAX_ATTEMPTS}, ?, ?, ?, ?)`,
  ).run(transferId, projectId, assetId, tempRelativePath, finalRelativePath, now, now);
}

export interface LocalAssetFile {
  readonly assetId: string;
  readonly localRelativePath: string;
}

/**
 * Queues assets that the hosted service is to get and hasn't, in the order given: those that were to stay on this device
 * until now, and those whose upload had come to an end.
 */
export function promoteLocalOnlyAssetUploadsTx(
  store: LocalProjectStore,
  projectId: string,
  assets: readonly LocalAssetFile[],
  now: number,
): void {
  for (const { assetId, localRelativePath } of assets) {
    const finalRelativePath = localRelativePath.trim();
    if (finalRelativePath === "" || findAssetRow(store, projectId, assetId)?.remote_state === "available") continue;
    statement(
      store,
      `UPDATE project_assets SET remote_state = 'upload_pending', updated_at = ?
       WHERE project_id = ? AND asset_id = ? AND remote_state NOT IN ('upload_pending', 'uploading')`,
    ).run(now, projectId, assetId);
    const upload = findUpload(store, projectId, assetId);
    if (!upload) {
      insertUploadTransferTx(store, { projectId, assetId, tempRelativePath: null, finalRelativePath, now });
    } else if (upload.state !== "pending" && upload.state !== "active") {
      resetFailedUploadTransfers(store, [upload], now);
    }
  }
}

function findUpload(store: LocalProjectStore, projectId: string, assetId: string): AssetTransferRow | undefined {
  const query = statement<AssetTransferRow>(
    store,
    "SELECT * FROM asset_transfers WHERE project_id = ? AND asset_id = ? AND direction = 'upload'",
  );
  return query.get(projectId, assetId);
}

/** Gives uploads that had come to an end all their tries again. Answers how many. */
export function resetFailedUploadTransfers(
  store: LocalProjectStore,
  transfers: readonly Pick<AssetTransferRow, "id" | "project_id" | "asset_id">[],
  now: number,
): number {
  const distinct = new Map(transfers.map((transfer) => [transfer.id, transfer]));
  for (const { id, project_id, asset_id } of distinct.values()) {
    statement(
      store,
      `UPDATE asset_transfers SET state = 'pending', attempt_count = 0, last_error = NULL, next_attempt_at = NULL,
         resumable_upload_id = NULL, updated_at = ?
       WHERE id = ?`,
    ).run(now, id);
    statement(
      store,
      `UPDATE project_assets SET remote_state = 'upload_pending', updated_at = ?
       WHERE project_id = ? AND asset_id = ? AND remote_state <> 'available' AND storage_mode = 'collected'
         AND local_state = 'present'`,
    ).run(now, project_id, asset_id);
  }
  return distinct.size;
}

/** The hosted service has the asset, however it came by it. Edits that were given up for want of it are sent after all. */
export function completeUploadTx(store: LocalProjectStore, projectId: string, assetId: string, now: number): void {
  statement(
    store,
    `UPDATE asset_transfers SET state = 'completed', updated_at = ?
     WHERE project_id = ? AND asset_id = ? AND direction = 'upload'`,
  ).run(now, projectId, assetId);
  reviveEntriesWaitingFor(store, projectId, assetId);
}
