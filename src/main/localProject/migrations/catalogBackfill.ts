/*
 * Adds a catalog entry for each project that has a stored state but none yet. The name comes from
 * the confirmed snapshot, and projects already in the catalog are left alone, so a second run adds
 * nothing.
 */
import { insertCatalogEntry } from "../repository/projects/catalogRows.ts";
import { statement } from "../repository/statement.ts";
import type { LocalProjectStore } from "../repository/store.ts";

const UNNAMED = "Project";

/** Projects from before the catalog came from the hosted service. */
export function backfillCatalogFromProjectState(store: LocalProjectStore): void {
  const uncatalogued = statement<{ project_id: string }>(
    store,
    `SELECT project_id FROM project_state
     WHERE NOT EXISTS (SELECT 1 FROM local_project_catalog AS project WHERE project.project_id = project_state.project_id)`,
  );
  const query = statement<{ confirmed_snapshot_json: string; updated_at: number }>(
    store,
    "SELECT confirmed_snapshot_json, updated_at FROM project_state WHERE project_id = ?",
  );
  for (const { project_id: projectId } of uncatalogued.all()) {
    const { confirmed_snapshot_json: json, updated_at } = query.get(projectId)!;
    // A time of 0 counts as unknown and becomes the present.
    const time = updated_at || Date.now();
    insertCatalogEntry(store, {
      projectId,
      lifecycle: "cloud_backed",
      name: projectName(projectId, json),
      description: null,
      ownerUserId: null,
      remoteRevision: null,
      createdAt: time,
      updatedAt: time,
      openedAt: null,
    });
  }
}

function projectName(projectId: string, snapshotJson: string): string {
  try {
    const name: unknown = JSON.parse(snapshotJson)?.project?.name;
    // " Song " becomes "Song"; a blank name or one that isn't text falls back to "Project".
    return (typeof name === "string" && name.trim()) || UNNAMED;
  } catch (error) {
    // One unreadable snapshot costs that project its name, but doesn't stop the others.
    console.debug(`[local-project] the name of project "${projectId}" can't be read`, error);
    return UNNAMED;
  }
}
