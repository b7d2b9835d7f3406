/*
 * Moves a project into the archive and back with single updates of its catalog row. The lifecycle
 * it had is put aside on archiving and taken back on reopening. Each update names in its WHERE the
 * state it expects, so a repeated call matches no row and keeps the first times; the entry is read
 * back either way.
 */
import type { CatalogEntry } from "@corvane/agent";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { requireCatalogEntry } from "./catalogRows.ts";

/** Hides a project, and notes whether the hosted service has a copy to delete. Nothing is deleted here. */
export function archiveLocalProject(store: LocalProjectStore, projectId: string): CatalogEntry {
  const now = Date.now();
  // SQL works out the right-hand sides from the row as it was before the update. So
  // archived_from_lifecycle gets the old lifecycle, and the comparison with 'cloud_backed' gives 1
  // or 0 for it, although lifecycle itself is set in the same statement.
  statement(
    store,
    `UPDATE local_project_catalog SET
       lifecycle = 'archived',
       archived_from_lifecycle = lifecycle,
       archived_at = ?,
       pending_remote_delete = lifecycle = 'cloud_backed',
       remote_delete_completed_at = NULL,
       updated_at = ?
     WHERE project_id = ? AND lifecycle <> 'archived'`,
  ).run(now, now, projectId);
  return requireCatalogEntry(store, projectId);
}

/** Older programs didn't note what an archived project had been. */
export function reopenLocalProject(store: LocalProjectStore, projectId: string): CatalogEntry {
  // A noted lifecycle wins. Without one, revision 3 gives 'cloud_backed' and no revision gives
  // 'local_only'.
  statement(
    store,
    `UPDATE local_project_catalog SET
       lifecycle = COALESCE(
         archived_from_lifecycle, CASE WHEN remote_revision IS NULL THEN 'local_only' ELSE 'cloud_backed' END
       ),
       archived_from_lifecycle = NULL,
       archived_at = NULL,
       pending_remote_delete = 0,
       remote_delete_completed_at = NULL,
       updated_at = ?
     WHERE project_id = ? AND lifecycle = 'archived'`,
  ).run(Date.now(), projectId);
  return requireCatalogEntry(store, projectId);
}

export function markArchivedCloudDeleteCompleted(store: LocalProjectStore, projectId: string): CatalogEntry {
  const now = Date.now();
  // After the first call nothing is pending and a time is set, so the last condition fails for a
  // second one.
  statement(
    store,
    `UPDATE local_project_catalog SET pending_remote_delete = 0, remote_delete_completed_at = ?, updated_at = ?
     WHERE project_id = ? AND lifecycle = 'archived'
       AND (pending_remote_delete = 1 OR remote_delete_completed_at IS NULL)`,
  ).run(now, now, projectId);
  return requireCatalogEntry(store, projectId);
}
