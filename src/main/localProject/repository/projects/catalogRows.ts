/*
 * Looks up and inserts rows of local_project_catalog. The lookups build on one another: the first
 * answers null for an unknown project, the next turns that into an error, and the last also
 * refuses an archived project.
 */
import type { CatalogEntry } from "@corvane/agent";
import { type CatalogRow, rowToCatalogEntry } from "../records/catalogEntry.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

export function getCatalogProject(store: LocalProjectStore, projectId: string): CatalogEntry | null {
  const query = statement<CatalogRow>(store, "SELECT * FROM local_project_catalog WHERE project_id = ?");
  const row = query.get(projectId);
  return row ? rowToCatalogEntry(row) : null;
}

export function requireCatalogEntry(store: LocalProjectStore, projectId: string): CatalogEntry {
  const entry = getCatalogProject(store, projectId);
  if (!entry) throw new Error(`Catalog project not found for "${projectId}"`);
  return entry;
}

/** For what an archived project can't do: "open", say. */
export function requireActiveCatalogEntry(store: LocalProjectStore, projectId: string, action: string): CatalogEntry {
  // An unknown project is reported as not found before its lifecycle is looked at.
  const entry = requireCatalogEntry(store, projectId);
  if (entry.lifecycle === "archived") throw new Error(`Cannot ${action} archived project "${projectId}"`);
  return entry;
}

/**
 * What a catalog entry has beyond these fields, such as archivedAt, isn't named in the INSERT and
 * starts with its column's default.
 */
type NewCatalogEntry = Pick<
  CatalogEntry,
  | "projectId"
  | "lifecycle"
  | "name"
  | "description"
  | "ownerUserId"
  | "remoteRevision"
  | "createdAt"
  | "updatedAt"
  | "openedAt"
>;

/** Fails when the project is in the catalog. */
export function insertCatalogEntry(store: LocalProjectStore, entry: NewCatalogEntry): void {
  statement(
    store,
    `INSERT INTO local_project_catalog (
       project_id, lifecycle, name, description, owner_user_id, remote_revision, created_at, updated_at, opened_at
     ) VALUES (
       @projectId, @lifecycle, @name, @description, @ownerUserId, @remoteRevision, @createdAt, @updatedAt, @openedAt
     )`,
  ).run(entry);
}

/** The names that a new one must differ from. An archived project's name is free again. */
export function listActiveCatalogNames(store: LocalProjectStore): string[] {
  // There is no filter by owner: the names of all accounts on this device count, and those of
  // cloud projects as well.
  const query = statement<{ name: string }>(
    store,
    "SELECT name FROM local_project_catalog WHERE lifecycle <> 'archived'",
  );
  return query.all().map(({ name }) => name);
}
