import type { ProjectAsset } from "@corvane/agent";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { readChangedAsset } from "./assetRows.ts";

/** The projects of which the hosted service has assets, or has announced to delete some. */
export function listProjectIdsForRemoteAssetGc(store: LocalProjectStore): string[] {
  const query = statement<{ project_id: string }>(
    store,
    "SELECT DISTINCT project_id FROM project_assets WHERE remote_state = 'available' OR remote_gc_after IS NOT NULL",
  );
  return query.all().map((row) => row.project_id);
}

/** Notes when the hosted service is going to delete its copy, or that it isn't. */
export function updateProjectAssetRemoteGcAfter(
  store: LocalProjectStore,
  projectId: string,
  assetId: string,
  remoteGcAfter: number | null,
  now: number = Date.now(),
): ProjectAsset {
  statement(
    store,
    "UPDATE project_assets SET remote_gc_after = ?, updated_at = ? WHERE project_id = ? AND asset_id = ?",
  ).run(remoteGcAfter, now, projectId, assetId);
  return readChangedAsset(store, projectId, assetId);
}
