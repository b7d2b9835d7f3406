/*
 * Reads single asset rows and turns them into the assets that callers get. Stored provenance may
 * be unreadable, so rows pass through a filter that blanks it before they are converted. Thus one
 * bad value can't make a finished change or a whole list fail.
 */
import type { ProjectAsset } from "@corvane/agent";
import { type ProjectAssetRow, parseProvenance, rowToProjectAsset } from "../records/projectAsset.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

export function findAssetRow(
  store: LocalProjectStore,
  projectId: string,
  assetId: string,
): ProjectAssetRow | undefined {
  const query = statement<ProjectAssetRow>(store, "SELECT * FROM project_assets WHERE project_id = ? AND asset_id = ?");
  return query.get(projectId, assetId);
}

export function requireAssetRow(store: LocalProjectStore, projectId: string, assetId: string): ProjectAssetRow {
  const row = findAssetRow(store, projectId, assetId);
  if (!row) throw new Error(`Asset "${assetId}" not found for project "${projectId}"`);
  return row;
}

/** The answer to a change of an asset, which no old provenance may undo. */
export function readChangedAsset(store: LocalProjectStore, projectId: string, assetId: string): ProjectAsset {
  const [row] = withReadableProvenance([requireAssetRow(store, projectId, assetId)]);
  return rowToProjectAsset(row as ProjectAssetRow);
}

/** An asset whose provenance can't be read is listed, played and uploaded all the same, without it. */
export function withReadableProvenance<Row extends ProjectAssetRow>(rows: readonly Row[]): Row[] {
  // Holds the row objects themselves, not their ids, so the lookup below works by identity.
  const damaged = new Set(rows.filter((row) => !hasReadableProvenance(row)));
  if (damaged.size > 0) {
    const names = [...damaged].map((row) => row.asset_id).join(", ");
    console.warn(`[local-project] Skipped the unreadable provenance of ${damaged.size} assets: ${names}`);
  }
  // Order and number of the rows stay the same. A damaged row is replaced by a copy, and the
  // database keeps its value.
  return rows.map((row) => (damaged.has(row) ? { ...row, generated_provenance_json: null } : row));
}

function hasReadableProvenance({ generated_provenance_json: json }: ProjectAssetRow): boolean {
  try {
    // Null and empty text count as readable, since there is nothing to parse. An undefined result
    // is as bad as a throw.
    return !json || parseProvenance(json) !== undefined;
  } catch {
    return false;
  }
}
