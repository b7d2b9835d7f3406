/**
 * Describes one transfer of an asset in two shapes, the database row and the record made from it,
 * and converts the first into the second. Both shapes share the direction and state types. The
 * conversion renames the columns and leaves out optional members that have no value, so readers of
 * the record test for absence and not for null.
 */
type AssetTransferDirection = "upload" | "download";
/**
 * Pending and active transfers are still under way; the other three states are ends. An ended
 * transfer isn't final: its row is set back to pending when the asset is needed again.
 */
export type AssetTransferState = "pending" | "active" | "completed" | "failed" | "cancelled";

/** The way of an asset's bytes to the hosted service or from it. */
export interface AssetTransfer {
  readonly id: string;
  readonly projectId: string;
  readonly assetId: string;
  readonly direction: AssetTransferDirection;
  readonly state: AssetTransferState;
  readonly resumableUploadId?: string;
  readonly bytesTransferred: number;
  readonly attemptCount: number;
  readonly maxAttempts: number;
  /**
   * Absent when no waiting time is set, as after a download has been queued anew.
   */
  readonly nextAttemptAt?: number;
  readonly lastError?: string;
  readonly tempRelativePath?: string;
  readonly finalRelativePath?: string;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface AssetTransferRow {
  readonly id: string;
  readonly project_id: string;
  readonly asset_id: string;
  readonly direction: AssetTransferDirection;
  readonly state: AssetTransferState;
  readonly resumable_upload_id: string | null;
  readonly bytes_transferred: number;
  readonly attempt_count: number;
  readonly max_attempts: number;
  readonly next_attempt_at: number | null;
  readonly last_error: string | null;
  readonly temp_relative_path: string | null;
  readonly final_relative_path: string | null;
  readonly created_at: number;
  readonly updated_at: number;
}

/**
 * Text columns are left out when null or empty. The next attempt time is compared with null
 * instead, because 0 is a valid number there: a row with next_attempt_at 0 and last_error '' gives
 * nextAttemptAt 0 and no lastError.
 */
export function rowToAssetTransfer(row: AssetTransferRow): AssetTransfer {
  return {
    id: row.id,
    projectId: row.project_id,
    assetId: row.asset_id,
    direction: row.direction,
    state: row.state,
    ...(row.resumable_upload_id && { resumableUploadId: row.resumable_upload_id }),
    bytesTransferred: row.bytes_transferred,
    attemptCount: row.attempt_count,
    maxAttempts: row.max_attempts,
    ...(row.next_attempt_at !== null && { nextAttemptAt: row.next_attempt_at }),
    ...(row.last_error && { lastError: row.last_error }),
    ...(row.temp_relative_path && { tempRelativePath: row.temp_relative_path }),
    ...(row.final_relative_path && { finalRelativePath: row.final_relative_path }),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}
