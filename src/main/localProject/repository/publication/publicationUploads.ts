/*
 * Decides for each asset that a publication requires whether it still has to be uploaded, and
 * moves uploads in and out of the queue around a publication. Before one, the required assets are
 * queued and the outcome of each is gathered into a plan. After one that came to nothing, the
 * uploads are withdrawn, which lets the next call queue them afresh. Uploads for edits made behind
 * the fence are queued separately. The functions ending in Tx open no transaction and count on the
 * caller's.
 */
import type { PublicationUploadPlan } from "@corvane/agent";
import { findAssetRow } from "../assets/assetRows.ts";
import { promoteLocalOnlyAssetUploadsTx } from "../assets/assetUploads.ts";
import { queueNeededTransfersTx } from "../assets/neededAssets.ts";
import type { AssetTransferRow } from "../records/assetTransfer.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

interface EnsurePublicationAssetUploadsInput {
  readonly projectId: string;
  readonly requiredAssetIds: readonly string[];
}

/**
 * The lists keep the order of requiredAssetIds. An upload already under way is listed as queued
 * but counted neither as created nor as reset, so the queue can be longer than the two counts
 * together.
 */
export function ensurePublicationAssetUploads(
  store: LocalProjectStore,
  { projectId, requiredAssetIds }: EnsurePublicationAssetUploadsInput,
): PublicationUploadPlan {
  return inTransaction(store, () => {
    const now = Date.now();
    // The work is done here, once per id; the lists below only sort the outcomes. All rows share
    // the same time.
    const handled = requiredAssetIds.map((assetId) => ({ assetId, as: ensureUpload(store, projectId, assetId, now) }));
    const assetIds = (...outcomes: UploadOutcome[]) =>
      handled.filter(({ as }) => outcomes.includes(as)).map(({ assetId }) => assetId);
    return {
      projectId,
      requiredAssetIds,
      queuedAssetIds: assetIds("waiting", "created", "reset"),
      alreadyAvailableAssetIds: assetIds("available"),
      skippedAssetIds: assetIds("skipped"),
      createdTransferCount: assetIds("created").length,
      resetTransferCount: assetIds("reset").length,
    };
  });
}

/**
 * The last three all mean that the asset is queued; they differ in whether its transfer was
 * already under way, is new, or had ended before.
 */
type UploadOutcome = "available" | "skipped" | "waiting" | "created" | "reset";

function ensureUpload(store: LocalProjectStore, projectId: string, assetId: string, now: number): UploadOutcome {
  const asset = findAssetRow(store, projectId, assetId);
  if (asset?.remote_state === "available") return "available";
  // Only a collected file that is present under a known path can be sent. An asset without a row
  // is skipped here too, because its storage mode reads as undefined.
  if (asset?.storage_mode !== "collected" || asset.local_state !== "present" || !asset.local_relative_path) {
    return "skipped";
  }
  const query = statement<Pick<AssetTransferRow, "state">>(
    store,
    "SELECT state FROM asset_transfers WHERE project_id = ? AND asset_id = ? AND direction = 'upload'",
  );
  // Has to be read before the promotion, which turns ended uploads into pending ones: a failed
  // upload read afterwards would pass for "waiting" instead of "reset".
  const upload = query.get(projectId, assetId);
  promoteLocalOnlyAssetUploadsTx(store, projectId, [{ assetId, localRelativePath: asset.local_relative_path }], now);
  if (!upload) return "created";
  return upload.state === "pending" || upload.state === "active" ? "waiting" : "reset";
}

/**
 * Puts the project's files back to how they were before a publication, within the caller's transaction. The service forgets
 * those of an attempt that came to nothing, so the next one has to offer them all again.
 */
export function withdrawUploadsTx(store: LocalProjectStore, projectId: string, now: number): void {
  // Completed transfers stay as they are. Their assets still go back to local_only below, so the
  // next publication finds an ended upload and resets it.
  statement(
    store,
    `UPDATE asset_transfers SET state = 'cancelled', updated_at = ?
     WHERE project_id = ? AND direction = 'upload' AND state IN ('pending', 'active', 'failed')`,
  ).run(now, projectId);
  // Assets that are referenced or have no file here keep their remote state, since they couldn't
  // be offered again. Rows that are local_only already keep their updated_at.
  statement(
    store,
    `UPDATE project_assets SET remote_state = 'local_only', updated_at = ?
     WHERE project_id = ? AND storage_mode = 'collected' AND local_state = 'present' AND remote_state <> 'local_only'`,
  ).run(now, projectId);
}

/**
 * Queues what the edits made during a publication need on the service, within the caller's transaction. These uploads
 * waited for the publication, or were given up before it.
 */
export function schedulePostFenceLocalOnlyAssetUploadsTx(
  store: LocalProjectStore,
  projectId: string,
  fencedLocalSequence: number,
  now: number,
): void {
  // Operations up to and including the fence belong to the publication: with a fence at 12, the
  // first one considered is 13. DISTINCT keeps an asset used by several edits from being queued
  // more than once.
  const query = statement<{ asset_id: string }>(
    store,
    `SELECT DISTINCT dependency.asset_id FROM project_operation_log AS log
     JOIN operation_asset_dependencies AS dependency ON dependency.operation_id = log.id
     WHERE log.project_id = ? AND log.status = 'pending' AND log.local_sequence > ?`,
  );
  const assetIds = query.all(projectId, fencedLocalSequence).map((row) => row.asset_id);
  queueNeededTransfersTx(store, projectId, assetIds, now);
}
