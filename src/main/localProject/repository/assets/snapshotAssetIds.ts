import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { ProjectStateRow } from "../records/projectState.ts";
import { parseStoredSnapshot } from "../records/storedSnapshot.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { extractAssetIdsFromSnapshot } from "./referencedAssets.ts";

/** The assets that a project's two snapshots use. Fails when one contradicts itself. */
export function readSnapshotAssetIds(store: LocalProjectStore, projectId: string): string[] {
  return snapshotsOf(store, projectId).flatMap(extractAssetIdsFromSnapshot);
}

/** Past the cache of project states, which a pass over all projects would empty of the ones that are open. */
function snapshotsOf(store: LocalProjectStore, projectId: string): EngineProjectSnapshot[] {
  const remembered = store.projectStates.recall(projectId);
  if (remembered) return [remembered.confirmedSnapshot, remembered.workingSnapshot];
  const query = statement<Pick<ProjectStateRow, "confirmed_snapshot_json" | "working_snapshot_json">>(
    store,
    `SELECT CAST(confirmed_snapshot_json AS BLOB) AS confirmed_snapshot_json,
       CAST(working_snapshot_json AS BLOB) AS working_snapshot_json
     FROM project_state WHERE project_id = ?`,
  );
  return query
    .all(projectId)
    .flatMap((row) => [row.confirmed_snapshot_json, row.working_snapshot_json].map(parseStoredSnapshot));
}

const remembered = new WeakMap<LocalProjectStore, Map<string, { readonly version: string; readonly ids: string[] }>>();

/**
 * The same as at the last look, unless the project's row tells of a change. Reading the snapshots of all projects twice a
 * minute would hold up everything else; whoever deletes a file has to read them.
 */
export function recallSnapshotAssetIds(store: LocalProjectStore, projectId: string): string[] {
  const projects = remembered.get(store) ?? new Map();
  remembered.set(store, projects);
  const version = rowVersion(store, projectId);
  const known = projects.get(projectId);
  if (known?.version === version) return known.ids;
  const ids = readSnapshotAssetIds(store, projectId);
  projects.set(projectId, { version, ids });
  return ids;
}

function rowVersion(store: LocalProjectStore, projectId: string): string {
  const query = statement<object>(
    store,
    `SELECT confirmed_revision, working_generation, updated_at, octet_length(confirmed_snapshot_json),
       octet_length(working_snapshot_json)
     FROM project_state WHERE project_id = ?`,
  );
  return Object.values(query.get(projectId) ?? {}).join(":");
}
