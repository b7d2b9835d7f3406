/*
 * Checks what creating a project leaves behind: the catalog entry, the state with its snapshots
 * and the folders on disk. It also covers the choice of a default or numbered name, and ids that
 * are refused.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { getProjectState } from "../projectState.ts";
import { createLocalProject } from "./createLocalProject.ts";
import { archiveLocalProject } from "./projectArchive.ts";
import { listCatalogProjects } from "./projectCatalog.ts";

it("makes an empty project with its folders", () => {
  const store = openTestStore();
  const { catalog, state } = createLocalProject(store, { name: " Song ", description: "Slow", ownerUserId: "ann" });
  const { projectId, createdAt } = catalog;
  // The comparison is exact, so a field added to the catalog entry has to be added here. No id was
  // given, so one of 36 characters is generated.
  expect(catalog).toEqual({
    projectId: expect.stringMatching(/^[0-9a-f-]{36}$/),
    lifecycle: "local_only",
    name: "Song",
    description: "Slow",
    ownerUserId: "ann",
    remoteRevision: null,
    createdAt,
    updatedAt: createdAt,
    openedAt: createdAt,
    archivedAt: null,
    pendingRemoteDelete: false,
    remoteDeleteCompletedAt: null,
  });
  expect(state).toMatchObject({ confirmedRevision: 0, workingGeneration: 1, updatedAt: createdAt });
  // The snapshot holds the creation time as ISO text, while the catalog holds it as a number.
  expect(state.workingSnapshot).toEqual({
    projectId,
    revision: 0,
    project: {
      id: projectId,
      name: "Song",
      description: "Slow",
      revision: 0,
      tempo: 120,
      key: "Any",
      scale: "Any",
      timeSignature: "4/4",
      loopStart: 0,
      loopEnd: 16,
      loopEnabled: false,
      masterVolumeDb: 0,
      quantization: 1,
      updatedAt: new Date(createdAt).toISOString(),
    },
    tracks: [],
    clips: [],
  });
  expect(getProjectState(store, projectId)).toEqual(state);
  // Sorted because the order in which a directory is listed isn't guaranteed.
  expect(readdirSync(join(store.projectsBaseDir, projectId)).sort()).toEqual(["assets", "renders", "temp"]);
});

it("finds a name among those in use, to which archived projects don't belong", () => {
  const store = openTestStore();
  // A blank id counts as none: were it taken literally, the second call would collide with the
  // first.
  const nameOf = (name?: string) => createLocalProject(store, { name, projectId: " " }).catalog.name;
  const first = createLocalProject(store).catalog;
  // The calls run from left to right, and each result depends on the names made before it. A blank
  // name gets the next "Untitled" number, just as a missing one does.
  expect([first.name, nameOf(), nameOf("  "), nameOf("Song"), nameOf("Song")]).toEqual([
    "Untitled 1",
    "Untitled 2",
    "Untitled 3",
    "Song",
    "Song (2)",
  ]);
  // With "Untitled 2" and "Untitled 3" still in use, the freed 1 is given out again rather than 4.
  archiveLocalProject(store, first.projectId);
  expect(nameOf()).toBe("Untitled 1");
});

it("writes nothing under an id that is taken, or that could lead out of the projects' folder", () => {
  const store = openTestStore();
  // The id is trimmed before it is stored, which is why "mine" is taken on the next line.
  createLocalProject(store, { projectId: " mine " });
  expect(() => createLocalProject(store, { projectId: "mine", name: "Other" })).toThrow(/UNIQUE/);
  expect(() => createLocalProject(store, { projectId: "../mine" })).toThrow('Unsafe project id "../mine"');
  // The array must match in length as well, so neither failed attempt left an entry, and the name
  // "Other" reached neither the catalog nor the snapshot.
  expect(listCatalogProjects(store)).toMatchObject([{ projectId: "mine", name: "Untitled 1" }]);
  expect(getProjectState(store, "mine")?.workingSnapshot.project.name).toBe("Untitled 1");
});
