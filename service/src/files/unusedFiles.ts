/*
 * Deletes asset rows together with their files: those of one project, those whose project doesn't
 * exist, and those that stayed unused for 30 days. The rows go first, and what the DELETE returns
 * says which files to remove. `scheduleUnused` deletes nothing, but marks and reports what
 * `collectUnused` may take later.
 */
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import type { AssetRow } from "./assetRows.ts";
import type { StoredFiles } from "./storedFiles.ts";

/** An edit can wait so long on a closed laptop while the recording that it needs is here already. */
const UNUSED_MS = 30 * 24 * 60 * 60 * 1000;

export async function removeProjectFiles(db: ServiceDatabase, files: StoredFiles, projectId: string): Promise<void> {
  // The path of a file is worked out from its row, so the whole row must come back from the
  // DELETE.
  const assets = statement<AssetRow>(db, "DELETE FROM assets WHERE project_id = ? RETURNING *").all(projectId);
  // `remove` is handed over without its object, so it must not use `this`.
  await Promise.all(assets.map(files.remove));
}

/** Of publications that were given up. Nobody asks for these any more. */
export async function removeAbandonedFiles(db: ServiceDatabase, files: StoredFiles): Promise<void> {
  const abandoned = statement<AssetRow>(
    db,
    "DELETE FROM assets WHERE reserved_at < ? AND project_id NOT IN (SELECT id FROM projects) RETURNING *",
  ).all(Date.now() - UNUSED_MS);
  await Promise.all(abandoned.map(files.remove));
}

export function scheduleUnused(db: ServiceDatabase, projectId: string): object {
  // Only finished uploads, which is why `uploaded_at` can't be null below. One from 10 days ago
  // gets a `gcAfter` 20 days ahead.
  const unused = statement<AssetRow>(
    db,
    `UPDATE assets SET was_scheduled = 1 WHERE project_id = ? AND was_used = 0 AND uploaded_at IS NOT NULL
     RETURNING *`,
  ).all(projectId);
  const usedAfterAll = statement<AssetRow>(
    db,
    "SELECT * FROM assets WHERE project_id = ? AND was_used = 1 AND was_scheduled = 1",
  ).all(projectId);
  return {
    scheduled: unused.map(({ asset_id, uploaded_at }) => ({
      assetId: asset_id,
      gcAfter: new Date(uploaded_at! + UNUSED_MS).toISOString(),
    })),
    unscheduled: usedAfterAll.map(({ asset_id }) => ({ assetId: asset_id })),
  };
}

export async function collectUnused(db: ServiceDatabase, files: StoredFiles, projectId: string): Promise<object[]> {
  // An upload that was never finished has no `uploaded_at`, so its age counts from the
  // reservation.
  const collected = statement<AssetRow>(
    db,
    "DELETE FROM assets WHERE project_id = ? AND was_used = 0 AND coalesce(uploaded_at, reserved_at) < ? RETURNING *",
  ).all(projectId, Date.now() - UNUSED_MS);
  await Promise.all(collected.map(files.remove));
  return collected.map(({ asset_id }) => ({ assetId: asset_id }));
}
