import type { CatalogEntry, CatalogLifecycle } from "@corvane/agent";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** While a project is in one of these, this device holds all there is of it. */
export const LOCAL_FIRST_LIFECYCLES = [
  "local_only",
  "publishing",
  "publish_blocked",
] as const satisfies CatalogLifecycle[];

export function isLocalFirstLifecycle(lifecycle: CatalogLifecycle | null): boolean {
  return LOCAL_FIRST_LIFECYCLES.some((localFirst) => localFirst === lifecycle);
}

/** A query's condition on the given column. */
export function localFirstLifecycleSql(column: string): string {
  return `${column} IN (${LOCAL_FIRST_LIFECYCLES.map((lifecycle) => `'${lifecycle}'`).join(", ")})`;
}

/** Null for a project that isn't in the catalog. */
export function projectLifecycleTx(store: LocalProjectStore, projectId: string): CatalogLifecycle | null {
  const query = statement<{ lifecycle: CatalogLifecycle }>(
    store,
    "SELECT lifecycle FROM local_project_catalog WHERE project_id = ?",
  );
  return query.get(projectId)?.lifecycle ?? null;
}

/** Whether new generated assets and chat attachments stay on this device until the project is published. */
export function projectDefersAssetUploadTx(store: LocalProjectStore, projectId: string): boolean {
  return isLocalFirstLifecycle(projectLifecycleTx(store, projectId));
}

export function isCloudOutboxDrainable(entry: Pick<CatalogEntry, "lifecycle"> | null): boolean {
  return entry === null || entry.lifecycle === "cloud_backed";
}

/**
 * Writes what a publication makes of a project, within the caller's transaction. The user may have archived the project
 * while the publication went on: then it stays archived, and has this lifecycle when it is reopened.
 */
export function writePublicationLifecycleTx(
  store: LocalProjectStore,
  projectId: string,
  lifecycle: CatalogLifecycle,
  now: number,
): void {
  statement(
    store,
    `UPDATE local_project_catalog SET
       lifecycle = CASE lifecycle WHEN 'archived' THEN lifecycle ELSE @lifecycle END,
       archived_from_lifecycle = CASE lifecycle WHEN 'archived' THEN @lifecycle END,
       updated_at = @now
     WHERE project_id = @projectId`,
  ).run({ projectId, lifecycle, now });
}
