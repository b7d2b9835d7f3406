/*
 * Takes a project through archiving, the end of its cloud deletion and reopening, with the clock
 * set by hand. Each step is called again at a later time and must give the same entry, so a repeat
 * may not even touch updatedAt. A second table covers archived rows that don't say what the
 * project was before.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { createLocalProject } from "./createLocalProject.ts";
import { archiveLocalProject, markArchivedCloudDeleteCompleted, reopenLocalProject } from "./projectArchive.ts";

// Fakes Date alone, so timers still run as usual.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"], now: 1000 }));
afterEach(() => void vi.useRealTimers());

it.each([
  ["local_only", false],
  ["publishing", false],
  ["cloud_backed", true],
])("brings back a project that was %s, and knows whether a cloud copy is left", (lifecycle, hasCloudCopy) => {
  const store = openTestStore();
  const { projectId } = createLocalProject(store).catalog;
  // Written straight into the table, to reach each lifecycle without going through a publication.
  store.db.prepare("UPDATE local_project_catalog SET lifecycle = ?").run(lifecycle);
  const archived = archiveLocalProject(store, projectId);
  expect(archived).toMatchObject({ lifecycle: "archived", archivedAt: 1000, pendingRemoteDelete: hasCloudCopy });
  vi.setSystemTime(2000);
  expect(archiveLocalProject(store, projectId)).toEqual(archived);
  // For the two without a cloud copy nothing is pending, yet this first call still notes a time,
  // because none was noted before.
  const deleted = markArchivedCloudDeleteCompleted(store, projectId);
  expect(deleted).toMatchObject({ pendingRemoteDelete: false, remoteDeleteCompletedAt: 2000, updatedAt: 2000 });
  vi.setSystemTime(3000);
  expect(markArchivedCloudDeleteCompleted(store, projectId)).toEqual(deleted);
  const reopened = reopenLocalProject(store, projectId);
  expect(reopened).toMatchObject({ lifecycle, archivedAt: null, remoteDeleteCompletedAt: null, updatedAt: 3000 });
  vi.setSystemTime(4000);
  expect(reopenLocalProject(store, projectId)).toEqual(reopened);
  // The project is no longer archived, so the update matches no row and the entry stays as it was
  // reopened.
  expect(markArchivedCloudDeleteCompleted(store, projectId)).toEqual(reopened);
});

it.each([
  [null, "local_only"],
  [3, "cloud_backed"],
])("tells by the revision %s what an older program archived", (remoteRevision, lifecycle) => {
  const store = openTestStore();
  const { projectId } = createLocalProject(store).catalog;
  // Leaves archived_from_lifecycle empty, so that reopening has to go by the revision.
  store.db.prepare("UPDATE local_project_catalog SET lifecycle = 'archived', remote_revision = ?").run(remoteRevision);
  expect(reopenLocalProject(store, projectId).lifecycle).toBe(lifecycle);
});
