/*
 * Brings the asset tables in line with a snapshot confirmed by the hosted service. Each asset
 * found in the snapshot is compared with the stored row, marked as available, relieved of its
 * upload and, if its file isn't here, given a download. The comparison has to come first, because
 * the later steps write without looking at the content. The writes share one time, and an error in
 * any step leaves it to the caller's transaction to undo the earlier ones.
 */
import { randomUUID } from "node:crypto";
import { discoverProjectAssets, type EngineProjectSnapshot } from "@corvane/project-ops";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import { DEFAULT_MAX_ATTEMPTS } from "./records/outboxEntry.ts";
import type { ProjectAssetRow } from "./records/projectAsset.ts";
import { statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

/**
 * The hosted service has every asset that a confirmed snapshot uses: notes that, and queues the download of what isn't on
 * this device. Runs in the caller's transaction, which fails with it when an asset turns out to be another than the one
 * known here.
 */
export function reconcileSnapshotAssets(store: LocalProjectStore, snapshot: EngineProjectSnapshot, now: number): void {
  for (const { asset } of discoverProjectAssets(snapshot)) {
    const stored = findAsset(store, snapshot.projectId, asset.assetId);
    // The upsert that follows leaves the hash and length of an existing row alone, so a difference
    // would go unnoticed if it weren't caught here.
    if (stored) assertSameContent(stored, asset);
    markAvailable(store, snapshot.projectId, asset, now);
    completeUpload(store, snapshot.projectId, asset.assetId, now);
    // The row as read before the upsert still serves: an asset that was unknown is undefined here,
    // and the row just inserted for it says 'missing', so both lead to a download.
    if (stored?.local_state !== "present") queueDownload(store, snapshot.projectId, asset.assetId, now);
  }
}

function findAsset(store: LocalProjectStore, projectId: string, assetId: string): ProjectAssetRow | undefined {
  const query = statement<ProjectAssetRow>(store, "SELECT * FROM project_assets WHERE project_id = ? AND asset_id = ?");
  return query.get(projectId, assetId);
}

/**
 * Hash and length must both agree. A row stored without a hash doesn't match a reference that has
 * one; the hash isn't filled in from the snapshot.
 */
function assertSameContent(stored: ProjectAssetRow, asset: ProjectAssetReference): void {
  if ((stored.content_hash ?? "") !== asset.contentHash || stored.byte_length !== asset.byteLength) {
    throw new Error(`Remote asset metadata mismatch for "${asset.assetId}"`);
  }
}

/**
 * A new asset starts as collected but missing, until its download brings the file. For a known
 * one, storage mode, local state, hash and length stay, and the media details only fill gaps: a
 * stored sample rate of 44100 stays even if the snapshot says 48000, while a null takes the 48000.
 */
function markAvailable(store: LocalProjectStore, projectId: string, asset: ProjectAssetReference, now: number): void {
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
}

/**
 * Applies whatever state the upload was in, also failed or cancelled, because the service has the
 * asset by now. Without an upload row nothing happens.
 */
function completeUpload(store: LocalProjectStore, projectId: string, assetId: string, now: number): void {
  statement(
    store,
    `UPDATE asset_transfers SET state = 'completed', updated_at = ?
     WHERE project_id = ? AND asset_id = ? AND direction = 'upload'`,
  ).run(now, projectId, assetId);
}

/** A download that had come to an end, good or bad, gets all its tries again: the project needs the asset now. */
function queueDownload(store: LocalProjectStore, projectId: string, assetId: string, now: number): void {
  // The right-hand sides see the row as it was before the update, so the CASEs on state aren't
  // disturbed by the new state set beside them. A failed download with 5 attempts becomes pending
  // with 0 and no error. A pending one with 3 keeps its 3 and its error, but loses its waiting
  // time. An active one stays active. An existing row also keeps its id and max_attempts; the new
  // ones count only for an insert.
  statement(
    store,
    `INSERT INTO asset_transfers (id, project_id, asset_id, direction, state, max_attempts, created_at, updated_at)
     VALUES (@id, @projectId, @assetId, 'download', 'pending', ${DEFAULT_MAX_ATTEMPTS}, @now, @now)
     ON CONFLICT (project_id, asset_id, direction) DO UPDATE SET
       attempt_count = CASE WHEN state IN ('pending', 'active') THEN attempt_count ELSE 0 END,
       last_error = CASE WHEN state IN ('pending', 'active') THEN last_error END,
       state = CASE WHEN state = 'active' THEN 'active' ELSE 'pending' END,
       next_attempt_at = NULL,
       updated_at = excluded.updated_at`,
  ).run({ id: randomUUID(), projectId, assetId, now });
}
