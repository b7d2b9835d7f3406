/*
 * Checks for each lifecycle, and for a project missing from the catalog, whether uploads wait and
 * whether the outbox may be sent. The two answers are not opposites: an archived project neither
 * defers its uploads nor drains its outbox.
 */
import type { CatalogLifecycle } from "@corvane/agent";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { isCloudOutboxDrainable, projectDefersAssetUploadTx, projectLifecycleTx } from "./projectLifecycle.ts";

it.each<[CatalogLifecycle | null, { defers: boolean; drains: boolean }]>([
  [null, { defers: false, drains: true }],
  ["local_only", { defers: true, drains: false }],
  ["publishing", { defers: true, drains: false }],
  ["publish_blocked", { defers: true, drains: false }],
  ["cloud_backed", { defers: false, drains: true }],
  ["archived", { defers: false, drains: false }],
])("says what the lifecycle %s means for uploads and the outbox", (lifecycle, { defers, drains }) => {
  const store = openTestStore();
  // With null no row is inserted, so the lookup finds nothing and answers null.
  if (lifecycle) {
    store.db
      .prepare(
        "INSERT INTO local_project_catalog (project_id, lifecycle, name, created_at, updated_at) VALUES (?, ?, '', 1, 1)",
      )
      .run("project", lifecycle);
  }
  expect(projectLifecycleTx(store, "project")).toBe(lifecycle);
  expect(projectDefersAssetUploadTx(store, "project")).toBe(defers);
  // A null lifecycle is passed on as a null entry, which drains.
  expect(isCloudOutboxDrainable(lifecycle && { lifecycle })).toBe(drains);
});
