/*
 * Checks that the catalog and the snapshots agree on a project's name, whether a rename, an edit
 * or the undo of an edit set it last. A rename writes the name directly and leaves the working
 * generation alone, while an edit goes through the operation log and may be replayed later. The
 * tests therefore mix the two, and look at the stored names after each.
 */
import type { ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import { getProjectState } from "../projectState.ts";
import type { LocalProjectStore } from "../store.ts";
import { getCatalogProject } from "./catalogRows.ts";
import { mergeCloudBackedDiscovery } from "./cloudDiscovery.ts";
import { createLocalProject } from "./createLocalProject.ts";
import { archiveLocalProject } from "./projectArchive.ts";
import { renameLocalProject } from "./projectRename.ts";

/**
 * The confirmed name comes first, then the working one. A project without a state gives undefined
 * for both.
 */
const storedNames = (store: LocalProjectStore, projectId: string) => {
  const state = getProjectState(store, projectId);
  return [state?.confirmedSnapshot.project.name, state?.workingSnapshot.project.name];
};

it("renames the project and its snapshots without counting an edit", () => {
  const store = openTestStore();
  createLocalProject(store, { projectId: "other", name: "Taken" });
  const { state } = createLocalProject(store, { projectId: "song", name: "Song" });
  // The project's own name is left out of those in use, so " Song" is trimmed to "Song" and does
  // not become "Song (2)".
  expect(renameLocalProject(store, { projectId: "song", name: " Song" }).name).toBe("Song");
  // "Taken " is compared without its space, and so meets the name of the other project.
  expect(renameLocalProject(store, { projectId: "song", name: "Taken " }).name).toBe("Taken (2)");
  expect(storedNames(store, "song")).toEqual(["Taken (2)", "Taken (2)"]);
  expect(getProjectState(store, "song")?.workingGeneration).toBe(state.workingGeneration);
});

it("has the last word over an edit that named the project before", () => {
  const store = openTestStore();
  createLocalProject(store, { projectId: "song", name: "Song" });
  const edit = (clientOpId: string, updates: { name?: string; tempo?: number }) =>
    applyLocalMutation(store, { projectId: "song", clientOpId, ops: [{ type: "project.update", updates }] });
  // This edit stays in the operation log with "Anthem" in its operations.
  const { workingGeneration } = edit("agent", { name: "Anthem" }).state;
  renameLocalProject(store, { projectId: "song", name: "Mine" });
  expect(getProjectState(store, "song")).toMatchObject({ workingGeneration });
  // These edits change only the tempo. A replay of the first edit would bring "Anthem" back, had
  // the rename not put "Mine" into its stored operations.
  for (const clientOpId of ["next", "last"]) edit(clientOpId, { tempo: 90 });
  expect(storedNames(store, "song")).toEqual(["Mine", "Mine"]);
});

it("follows an edit of the agent, with a name that no other project has, and its undo", () => {
  const store = openTestStore();
  createLocalProject(store, { projectId: "other", name: "Anthem" });
  createLocalProject(store, { projectId: "song", name: "Song" });
  // The name in the catalog beside that of the working snapshot, which is the second one in
  // storedNames.
  const names = () => [getCatalogProject(store, "song")?.name, storedNames(store, "song")[1]];
  const ops: ProjectOperation[] = [{ type: "project.update", updates: { name: "Anthem" } }];
  const { receiptBasis } = applyLocalMutation(store, { projectId: "song", clientOpId: "agent", ops });
  // The edit asked for "Anthem", which the other project has. The number must show up in the
  // catalog and in the snapshot alike.
  expect(names()).toEqual(["Anthem (2)", "Anthem (2)"]);
  // The undo is built from the snapshots before and after the edit, as its receipt holds them.
  const { beforeSnapshots: before, afterSnapshots: after } = receiptBasis.revert;
  const bases = [{ before, after, meter: { before: "4/4", after: "4/4" } }];
  // Without as const, kind and direction would widen to plain strings, which don't fit a command's
  // literal types.
  const command = { kind: "history.restore", direction: "undo", bases } as const;
  applyResolvedCommand(store, { projectId: "song", clientOpId: "undo", command });
  // The undo has to reach the catalog too, not just the snapshot.
  expect(names()).toEqual(["Song", "Song"]);
});

it("refuses what can't have the name", () => {
  const store = openTestStore();
  createLocalProject(store, { projectId: "song", name: "Song" });
  mergeCloudBackedDiscovery(store, { projectId: "stateless", name: "Cloud" });
  const rename = (projectId: string, name = "New") => renameLocalProject(store, { projectId, name });
  // An empty name is refused before the store is read, so it doesn't matter here that the project
  // is unknown.
  expect(() => rename("none", " ")).toThrow("Project name cannot be empty");
  expect(() => rename("none")).toThrow('Catalog project not found for "none"');
  // This one is in the catalog but has no state. The state is required before the first write, so
  // the catalog keeps the old name.
  expect(() => rename("stateless")).toThrow('Project state not found for project "stateless"');
  archiveLocalProject(store, "song");
  expect(() => rename("song")).toThrow('Cannot rename archived project "song"');
});
