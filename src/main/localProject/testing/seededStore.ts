/*
 * Gives tests a local store that already holds one project, and a reading of its stored rows to
 * compare before and after a call. The project's state and its catalog row are written in two
 * steps, and both take their project id from the same snapshot.
 */
import type { CatalogLifecycle } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { seedProjectState } from "../repository/projectSeed.ts";
import type { LocalProjectStore } from "../repository/store.ts";
import { openTestStore } from "./openTestStore.ts";
import { testSnapshot } from "./projects.ts";

/** A store with a project in it. */
export function openSeededStore(
  lifecycle: CatalogLifecycle = "cloud_backed",
  snapshot: EngineProjectSnapshot = testSnapshot(),
): LocalProjectStore {
  const store = openTestStore();
  seedProjectState(store, snapshot);
  store.db
    .prepare(
      "INSERT INTO local_project_catalog (project_id, lifecycle, name, created_at, updated_at) VALUES (?, ?, 'Song', 1, 1)",
    )
    .run(snapshot.projectId, lifecycle);
  return store;
}

/** Everything that the database holds of its projects, to see whether anything was written. */
export function storedRows({ db }: LocalProjectStore): unknown {
  const tables = [
    "project_state",
    "project_operation_log",
    "client_operation_keys",
    "sync_outbox",
    "operation_asset_dependencies",
    "project_assets",
  ];
  // Ordered by rowid, so that two readings of unchanged tables are equal without sorting in the
  // test.
  return tables.map((table) => db.prepare(`SELECT * FROM ${table} ORDER BY rowid`).all());
}
