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
