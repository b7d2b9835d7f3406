/*
 * Checks that a project survives being stored, using projects and edits that fast-check makes up.
 * Each run writes one whole snapshot, then up to four changes one after another, and compares what
 * is read back with the engine's last snapshot. Nothing here adopts a snapshot, so the closing get
 * has to parse the database rows.
 */
import { applyWish, batchWishes, projects } from "@corvane/project-ops/testing/generatedProjects.ts";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { localAccount } from "../accounts/users.ts";
import { openDatabase } from "../store/openDatabase.ts";
import { insertProject } from "./createProject.ts";
import { createProjectSnapshots } from "./projectSnapshots.ts";

it("reads a project back as the engine left it, whatever was changed", async () => {
  await fc.assert(
    fc.property(projects(), fc.array(batchWishes(), { maxLength: 4 }), (first, wishes) => {
      const db = openDatabase(":memory:");
      const snapshots = createProjectSnapshots(db);
      insertProject(db, localAccount(db).id, "visible", first.project);
      snapshots.writeWhole(first);
      let held = first;
      for (const wish of wishes) {
        const change = applyWish(held, wish);
        if (!change) continue;
        snapshots.writeChange(held, change);
        held = change.snapshot;
      }
      const read = snapshots.get(first.projectId);
      db.close();
      // JSON drops keys that are undefined, as the stored records do, and a project without lanes
      // comes back with an empty list.
      expect(read).toEqual({ ...JSON.parse(JSON.stringify(held)), automationLanes: held.automationLanes ?? [] });
    }),
    { numRuns: 150 },
  );
});
