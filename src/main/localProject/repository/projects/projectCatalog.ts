import type { CatalogEntry } from "@corvane/agent";
import { type CatalogRow, rowToCatalogEntry } from "../records/catalogEntry.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { requireActiveCatalogEntry, requireCatalogEntry } from "./catalogRows.ts";

/** The projects as the user left them, the one opened last first. */
export function listCatalogProjects(
  store: LocalProjectStore,
  { includeArchived = false }: { readonly includeArchived?: boolean } = {},
): CatalogEntry[] {
  return statement<CatalogRow>(store, listCatalogProjectsSql(includeArchived)).all().map(rowToCatalogEntry);
}

/** Counts the tracks in the stored text. One that can't be read has no count, and must not cost the user the whole list. */
export function listCatalogProjectsSql(includeArchived: boolean): string {
  return `
    SELECT catalog.*,
      CASE WHEN json_valid(working_snapshot_json) THEN json_array_length(working_snapshot_json, '$.tracks') END
        AS track_count,
      (SELECT COUNT(*) FROM local_chats WHERE local_chats.project_id = catalog.project_id) AS chat_count
    FROM local_project_catalog AS catalog LEFT JOIN project_state USING (project_id)
    ${includeArchived ? "" : "WHERE lifecycle <> 'archived'"}
    ORDER BY COALESCE(opened_at, catalog.updated_at) DESC, catalog.updated_at DESC`;
}

export function recordProjectOpened(
  store: LocalProjectStore,
  projectId: string,
  openedAt: number = Date.now(),
): CatalogEntry {
  requireActiveCatalogEntry(store, projectId, "open");
  statement(store, "UPDATE local_project_catalog SET opened_at = ?, updated_at = ? WHERE project_id = ?").run(
    openedAt,
    openedAt,
    projectId,
  );
  return requireCatalogEntry(store, projectId);
}
