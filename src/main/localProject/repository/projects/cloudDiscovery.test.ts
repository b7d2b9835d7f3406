/*
 * Checks how a project listed by the hosted service is merged into this device's catalog, and how
 * names then give way or follow. The tests set up a store, partly by plain SQL to get states that
 * the normal functions wouldn't write, and then compare catalog rows and snapshots.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { catchUp } from "../../testing/otherDevice.ts";
import { insertLogEntry, PROJECT_ID, testSnapshot } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { getProjectState } from "../projectState.ts";
import { resolveConflict } from "../sync/conflictResolution.ts";
import { getCatalogProject } from "./catalogRows.ts";
import { mergeCloudBackedDiscovery } from "./cloudDiscovery.ts";
import { createLocalProject } from "./createLocalProject.ts";
import { archiveLocalProject } from "./projectArchive.ts";

it("lets a cloud project keep its name and numbers those of this device that have it", () => {
  const store = openTestStore();
  // The ids are created in alphabetical order, so the numbering, which goes by creation time and
  // then id, comes out the same even if several projects share a millisecond.
  for (const projectId of ["a", "b", "damaged", "other", "torn"]) createLocalProject(store, { projectId });
  insertLogEntry(store, { projectId: "torn" });
  // The padded names show that names are compared trimmed. This SQL goes past the cache's write
  // count, but the cache also compares the byte lengths of the snapshots, so the one-character
  // text is noticed and the damaged row is read again.
  store.db.exec(`
    UPDATE local_project_catalog SET name = ' Song ' WHERE project_id <> 'other';
    UPDATE project_state SET confirmed_snapshot_json = '{' WHERE project_id = 'damaged';
    UPDATE project_operation_log SET ops_json = '[';
  `);
  // A project whose snapshots can't be renamed is reported through console.debug, which would
  // clutter the test output. The spy is removed even when an expectation fails.
  const log = vi.spyOn(console, "debug").mockReturnValue();
  onTestFinished(() => log.mockRestore());
  const cloud = { projectId: "cloud", name: " Song ", description: "Loud", remoteRevision: 7, updatedAt: 5 };
  // A project new to this device takes the service's updatedAt as its createdAt, hence 5.
  const expected = { lifecycle: "cloud_backed", name: "Song", description: "Loud", remoteRevision: 7, createdAt: 5 };
  expect(mergeCloudBackedDiscovery(store, cloud)).toMatchObject({ ...expected, openedAt: null });
  const names = store.db.prepare("SELECT name FROM local_project_catalog ORDER BY project_id").pluck().all();
  expect(names).toEqual(["Song (2)", "Song (3)", "Song", "Song (4)", "Untitled 4", "Song (5)"]);
  // The number has to reach both snapshots and not just the catalog row.
  const state = getProjectState(store, "b");
  expect([state?.confirmedSnapshot.project.name, state?.workingSnapshot.project.name]).toEqual([
    "Song (3)",
    "Song (3)",
  ]);

  // The null description and the absent revision leave "Loud" and 7 in place, and createdAt stays
  // 5. A blank name is still written, as "", and sets off no renaming of others.
  const later = { projectId: "cloud", name: " ", description: null, updatedAt: 6 };
  expect(mergeCloudBackedDiscovery(store, later)).toMatchObject({ ...expected, name: "", updatedAt: 6 });
});

it("leaves the names of another account's projects alone", () => {
  const store = openTestStore();
  for (const ownerUserId of ["me", "you"]) createLocalProject(store, { projectId: ownerUserId, ownerUserId });
  // Both get the same name, so that the owner alone decides: the cloud project belongs to "me",
  // and only that account's "Song" has to become "Song (2)".
  store.db.exec("UPDATE local_project_catalog SET name = 'Song'");
  mergeCloudBackedDiscovery(store, { projectId: "cloud", name: "Song", ownerUserId: "me" });
  expect(["me", "you"].map((id) => getCatalogProject(store, id)?.name)).toEqual(["Song (2)", "Song"]);
});

it.each(["local_only", "archived"])(
  "leaves a project alone that is %s here, whatever the service says",
  (lifecycle) => {
    const store = openTestStore();
    createLocalProject(store, { projectId: "song", name: "Song" });
    if (lifecycle === "archived") archiveLocalProject(store, "song");
    // Taken after archiving, so the comparison shows that the merge itself changed nothing,
    // neither the name nor the revision to 9.
    const entry = getCatalogProject(store, "song");
    expect(mergeCloudBackedDiscovery(store, { projectId: "song", name: "Cloud", remoteRevision: 9 })).toEqual(entry);
  },
);

it("calls a project what another device has named it, as soon as that edit comes in", () => {
  // It has to be cloud_backed, since the merge returns a project of any other lifecycle untouched.
  const store = openSeededStore("cloud_backed", testSnapshot({}));
  const name = () => getCatalogProject(store, PROJECT_ID)?.name;
  catchUp(store, { type: "project.update", updates: { name: "Waltz" } });
  expect(name()).toBe("Waltz");
  // An edit that doesn't touch the name must not disturb the one taken in before.
  catchUp(store, { type: "project.update", updates: { tempo: 90 } });
  expect(name()).toBe("Waltz");
  // So it is when the edit comes with the service's copy, by which a conflict was settled.
  const snapshot = testSnapshot({ revision: 9 }, { name: "March" });
  resolveConflict(store, { projectId: PROJECT_ID, action: "restore-cloud", requestKey: "a", snapshot });
  expect(name()).toBe("March");
});
