import type { ProjectAssetReference } from "@corvane/sound-catalog";
import { statement } from "../repository/statement.ts";
import type { LocalProjectStore } from "../repository/store.ts";

/** The length of each recording of a project in seconds, by asset id, where it is known. */
export type AssetDurations = ReadonlyMap<string, number>;

export function readAssetDurations(store: LocalProjectStore, projectId: string): AssetDurations {
  const query = statement<{ asset_id: string; duration_seconds: number }>(
    store,
    "SELECT asset_id, duration_seconds FROM project_assets WHERE project_id = ? AND duration_seconds IS NOT NULL",
  );
  return new Map(query.all(projectId).map((row) => [row.asset_id, row.duration_seconds]));
}

/** What was measured of the recording counts more than what a clip says of it. */
export function assetWithCatalogMetadata(
  asset: ProjectAssetReference,
  durations: AssetDurations,
): ProjectAssetReference {
  const durationSeconds = durations.get(asset.assetId);
  return durationSeconds === undefined ? asset : { ...asset, durationSeconds };
}
