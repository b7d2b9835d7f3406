/*
 * Leaves the making of three projects hanging and checks which folders the cleanup at a start
 * removes. A folder goes when its mark is old and the store has no project for it; a fresh mark, a
 * stored project or a missing mark keeps it.
 */
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { PROJECT_ID, testSnapshot } from "../../testing/projects.ts";
import { removeLeftTempFiles } from "../assets/leftTempFiles.ts";
import { seedProjectState } from "../projectSeed.ts";
import { unfinishedMark, withNewProjectFolder } from "./newProjectFolder.ts";

it("goes at the next start when the studio was killed before there was a project", () => {
  const store = openTestStore();
  const { projectsBaseDir } = store;
  const beginIn = (projectId: string) => {
    const root = join(projectsBaseDir, projectId);
    // Runs synchronously up to the first await, so the folder, the mark and the half copied file
    // are there when beginIn returns.
    void withNewProjectFolder(root, async () => {
      writeFileSync(join(root, "assets", "copied.wav"), "half");
      // Never settles, like a making cut off by a kill: neither the removal of the mark nor the
      // catch is reached.
      await new Promise(() => {});
    });
    return unfinishedMark(root);
  };
  // Dates these two marks one second after the epoch, while that of "running" keeps the current
  // time.
  for (const id of ["killed", PROJECT_ID]) utimesSync(beginIn(id), 1, 1);
  beginIn("running");
  seedProjectState(store, testSnapshot());
  // The project of a database that had to be replaced by an older copy.
  mkdirSync(join(projectsBaseDir, "unknown", "assets"), { recursive: true });

  removeLeftTempFiles(store);
  expect(readdirSync(projectsBaseDir).sort()).toEqual([PROJECT_ID, "running", "unknown"].sort());
  // The stored project loses just the mark in temp and keeps its copied file.
  expect(readdirSync(join(projectsBaseDir, PROJECT_ID), { recursive: true }).sort()).toEqual([
    "assets",
    join("assets", "copied.wav"),
    "renders",
    "temp",
  ]);
});
