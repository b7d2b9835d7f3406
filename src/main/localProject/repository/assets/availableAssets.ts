import type { ProjectAssetReference } from "@corvane/sound-catalog";
import type { ProjectAssetRow } from "../records/projectAsset.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { queueDownloadTx } from "./assetDownloads.ts";
import { completeUploadTx } from "./assetUploads.ts";

/**
 * The hosted service has an asset that the project uses: notes that, and queues the download unless the file is here,
 * within the caller's transaction. What the project knows by that id has to be the same file.
 */
export function takeInAvailableAssetTx(
  store: LocalProjectStore,
  projectId: string,
  asset: ProjectAssetReference,
  known: ProjectAssetRow | undefined,
  now: number,
): void {
  // Every confirmation comes by here with all that the project plays, hundreds of files in a large one.
  if (known && isUpToDate(known, asset)) return;
  statement(
    store,
    `INSERT INTO project_assets (
       project_id, asset_id, content_hash, byte_length, media_type, duration_seconds, channels, sample_rate,
       storage_mode, local_state, remote_state, created_at, updated_at
     ) VALUES (
       @projectId, @assetId, @contentHash, @byteLength, @mediaType, @durationSeconds, @channels, @sampleRate,
       'collected', 'missing', 'available', @now, @now
     ) ON CONFLICT (project_id, asset_id) DO UPDATE SET
       remote_state = 'available',
       media_type = COALESCE(media_type, excluded.media_type),
       duration_seconds = COALESCE(duration_seconds, excluded.duration_seconds),
       channels = COALESCE(channels, excluded.channels),
       sample_rate = COALESCE(sample_rate, excluded.sample_rate),
       local_gc_after = NULL,
       updated_at = excluded.updated_at`,
  ).run({
    projectId,
    assetId: asset.assetId,
    contentHash: asset.contentHash,
    byteLength: asset.byteLength,
    mediaType: asset.mediaType ?? null,
    durationSeconds: asset.durationSeconds ?? null,
    channels: asset.channels ?? null,
    sampleRate: asset.sampleRate ?? null,
    now,
  });
  completeUploadTx(store, projectId, asset.assetId, now);
  if (known?.local_state !== "present") queueDownloadTx(store, projectId, asset.assetId, now);
}

export function isSameFile(known: ProjectAssetRow, asset: ProjectAssetReference): boolean {
  return (known.content_hash ?? "") === asset.contentHash && known.byte_length === asset.byteLength;
}

function isUpToDate(known: ProjectAssetRow, asset: ProjectAssetReference): boolean {
  return (
    known.remote_state === "available" &&
    known.local_state === "present" &&
    known.local_gc_after === null &&
    (asset.mediaType === undefined || known.media_type !== null) &&
    (asset.durationSeconds === undefined || known.duration_seconds !== null) &&
    (asset.channels === undefined || known.channels !== null) &&
    (asset.sampleRate === undefined || known.sample_rate !== null)
  );
}
