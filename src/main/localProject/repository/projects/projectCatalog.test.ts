/*
 * Checks the order, the filter and the counts of the project list, and which projects can't be
 * opened. The projects come from local creation and from the merge of a cloud listing, since the
 * two differ in what is stored: the merged one has no project state, and so no tracks to count.
 */
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testSnapshot } from "../../testing/projects.ts";
import { createLocalChat } from "../chats/localChats.ts";
import { seedProjectState } from "../projectSeed.ts";
import type { LocalProjectStore } from "../store.ts";
import { mergeCloudBackedDiscovery } from "./cloudDiscovery.ts";
import { createLocalProject } from "./createLocalProject.ts";
import { archiveLocalProject } from "./projectArchive.ts";
import { listCatalogProjects, recordProjectOpened } from "./projectCatalog.ts";

/**
 * Called without includeArchived it passes undefined, for which the default of false steps in.
 */
const idsOf = (store: LocalProjectStore, includeArchived?: boolean) =>
  listCatalogProjects(store, { includeArchived }).map(({ projectId }) => projectId);

it("lists the project opened last first, archived ones only when asked to", () => {
  const store = openTestStore();
  const now = Date.now();
  createLocalProject(store, { projectId: "old" });
  createLocalProject(store, { projectId: "older" });
  mergeCloudBackedDiscovery(store, { projectId: "cloud", name: "Cloud", updatedAt: now + 5000 });
  recordProjectOpened(store, "old", now + 9000);
  recordProjectOpened(store, "older", now + 1000);
  // The list goes by the opening time, or by the update time where there is none: now + 9000 for
  // "old", now + 5000 for "cloud" and now + 1000 for "older".
  expect(idsOf(store)).toEqual(["old", "cloud", "older"]);
  const archived = archiveLocalProject(store, "old");
  expect(idsOf(store)).toEqual(["cloud", "older"]);
  // Archiving changes updated_at but not opened_at, so "old" is back in first place.
  expect(idsOf(store, true)).toEqual(["old", "cloud", "older"]);
  // Both refusals come from the check that runs before the update, so no opening time is written.
  expect(() => recordProjectOpened(store, "old")).toThrow('Cannot open archived project "old"');
  expect(() => recordProjectOpened(store, "none")).toThrow('Catalog project not found for "none"');
  expect(listCatalogProjects(store, { includeArchived: true })[0]).toMatchObject(archived);
});

it("counts tracks and chats, also beside a project whose stored text is damaged", () => {
  const store = openTestStore();
  for (const projectId of ["whole", "damaged"]) createLocalProject(store, { projectId });
  seedProjectState(store, testSnapshot({ projectId: "whole" }));
  createLocalChat(store, { projectId: "whole" });
  mergeCloudBackedDiscovery(store, { projectId: "stateless", name: "Cloud" });
  // Cuts the JSON off in the middle. json_valid then keeps json_array_length from running on it,
  // whose error would end the query for the other projects too.
  store.db.exec("UPDATE project_state SET working_snapshot_json = '{\"tracks\": [' WHERE project_id = 'damaged'");
  const counts = listCatalogProjects(store).map(({ projectId, trackCount, chatCount }) => [
    projectId,
    { trackCount, chatCount },
  ]);
  // A missing state and a damaged one both give no track count, which is not the same as 0 tracks.
  // Chats are counted in a table of their own, so their number is there in either case.
  expect(Object.fromEntries(counts)).toStrictEqual({
    whole: { trackCount: 1, chatCount: 1 },
    damaged: { trackCount: undefined, chatCount: 0 },
    stateless: { trackCount: undefined, chatCount: 0 },
  });
});
