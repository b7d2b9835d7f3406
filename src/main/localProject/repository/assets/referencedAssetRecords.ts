import { type EngineProjectSnapshot, usedProjectAssets } from "@corvane/project-ops";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/**
 * A project may play assets that it has no record of: a duplicate does where the original's files weren't on this device.
 * They are given one, without a file, so that the tracks that play them can still be edited. What the snapshot doesn't
 * play either stays unknown.
 */
export function recordReferencedAssets(
  store: LocalProjectStore,
  snapshot: EngineProjectSnapshot,
  assetIds: readonly string[],
  now: number,
): void {
  const { projectId } = snapshot;
  const unknown = new Set(assetIds.filter((assetId) => !hasRecord(store, projectId, assetId)));
  if (unknown.size === 0) return;
  for (const { asset } of usedProjectAssets(snapshot)) {
    if (unknown.delete(asset.assetId)) insertMissingAsset(store, projectId, asset, now);
  }
}

/**
 * What the project plays says more of a file than a chat did, from which the file may have come to this device. Whoever
 * compares the two, as each export does, would take the clip's sound for another one.
 */
export function completeAssetFacts(
  store: LocalProjectStore,
  snapshot: EngineProjectSnapshot,
  assetIds: readonly string[],
  now: number,
): void {
  const query = statement(
    store,
    `UPDATE project_assets SET
       media_type = COALESCE(media_type, @mediaType),
       duration_seconds = COALESCE(duration_seconds, @durationSeconds),
       channels = COALESCE(channels, @channels),
       sample_rate = COALESCE(sample_rate, @sampleRate),
       updated_at = @now
     WHERE project_id = @projectId AND asset_id = @assetId AND content_hash = @contentHash
       AND (media_type IS NULL OR duration_seconds IS NULL OR channels IS NULL OR sample_rate IS NULL)`,
  );
  const wanted = new Set(assetIds);
  for (const { asset } of usedProjectAssets(snapshot)) {
    if (!wanted.delete(asset.assetId)) continue;
    query.run({
      projectId: snapshot.projectId,
      assetId: asset.assetId,
      contentHash: asset.contentHash,
      mediaType: asset.mediaType ?? null,
      durationSeconds: asset.durationSeconds ?? null,
      channels: asset.channels ?? null,
      sampleRate: asset.sampleRate ?? null,
      now,
    });
  }
}

function hasRecord(store: LocalProjectStore, projectId: string, assetId: string): boolean {
  const query = statement(store, "SELECT 1 FROM project_assets WHERE project_id = ? AND asset_id = ?");
  return query.get(projectId, assetId) !== undefined;
}

function insertMissingAsset(
  store: LocalProjectStore,
  projectId: string,
  asset: ProjectAssetReference,
  now: number,
): void {
  statement(
    store,
    `INSERT INTO project_assets (
       project_id, asset_id, content_hash, byte_length, media_type, duration_seconds, channels, sample_rate,
       storage_mode, local_state, remote_state, created_at, updated_at
     ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'collected', 'missing', 'local_only', ?, ?)`,
  ).run(
    projectId,
    asset.assetId,
    asset.contentHash,
    asset.byteLength,
    asset.mediaType ?? null,
    asset.durationSeconds ?? null,
    asset.channels ?? null,
    asset.sampleRate ?? null,
    now,
    now,
  );
}
