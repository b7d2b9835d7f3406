/*
 * Changes a tempo, a description and a revision, and expects only the first two to be taken back.
 */
import { expect, it } from "vitest";
import { testSnapshot } from "../testing/project.ts";
import { buildProjectRestoreOps } from "./projectRestoreOps.ts";

it("restores project settings at once, with null for those that weren't there", () => {
  const { project } = testSnapshot();
  const changed = { ...project, tempo: 128, description: "Fast", revision: 9 };
  expect(buildProjectRestoreOps(project, changed)).toEqual([
    { type: "project.update", updates: { description: null, tempo: 120 } },
  ]);
  // Equal settings give no operation, not an empty update.
  expect(buildProjectRestoreOps(project, project)).toEqual([]);
});
