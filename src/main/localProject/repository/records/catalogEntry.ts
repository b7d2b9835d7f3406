/*
 * Converts a row of the project catalog into the entry handed to the rest of the program, keeping
 * nulls as nulls except for the two counts.
 */
import type { CatalogEntry, CatalogLifecycle } from "@corvane/agent";
export interface CatalogRow {
  readonly project_id: string;
  readonly lifecycle: CatalogLifecycle;
  readonly name: string;
  readonly description: string | null;
  readonly owner_user_id: string | null;
  readonly remote_revision: number | null;
  readonly created_at: number;
  readonly updated_at: number;
  readonly opened_at: number | null;
  readonly archived_at: number | null;
  readonly pending_remote_delete: number;
  readonly remote_delete_completed_at: number | null;
  readonly archived_from_lifecycle: CatalogLifecycle | null;
  /**
   * The counts are optional because a query may leave them out; the track count can also be
   * selected and still be null.
   */
  readonly track_count?: number | null;
  readonly chat_count?: number;
}

/**
 * A count that is missing leaves no member behind, so "not counted" stays distinct from zero:
 * track_count 0 gives trackCount 0, while null or undefined fails the isFinite test and gives
 * none.
 */
export function rowToCatalogEntry(row: CatalogRow): CatalogEntry {
  return {
    projectId: row.project_id,
    lifecycle: row.lifecycle,
    name: row.name,
    description: row.description,
    ownerUserId: row.owner_user_id,
    remoteRevision: row.remote_revision,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    openedAt: row.opened_at,
    archivedAt: row.archived_at,
    pendingRemoteDelete: row.pending_remote_delete === 1,
    remoteDeleteCompletedAt: row.remote_delete_completed_at,
    ...(Number.isFinite(row.track_count) && { trackCount: row.track_count as number }),
    ...(row.chat_count !== undefined && { chatCount: row.chat_count }),
  };
}
