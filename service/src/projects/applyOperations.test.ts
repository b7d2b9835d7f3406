/*
 * Runs one edit twice on a database in memory: under a clock that leaps ahead it must be refused
 * and leave no track behind, at normal speed it must pass.
 */
import { expect, it, vi } from "vitest";
import { localAccount } from "../accounts/users.ts";
import { openDatabase } from "../store/openDatabase.ts";
import { createProject } from "./createProject.ts";
import { createEditedProjects } from "./editedProjects.ts";

it("gives up an edit for which everybody would wait too long", async () => {
  const db = openDatabase(":memory:");
  const projects = createEditedProjects(db);
  const { id: userId } = localAccount(db);
  const { id } = createProject(db, userId);
  const edit = (clientOpId: string) => {
    const ops = ["One", "Two", "Three"].map((name) => ({ type: "track.create" as const, track: { name } }));
    return projects.apply(userId, id, { clientOpId, ops });
  };
  let time = 0;
  // Each reading is 4 seconds later: the checks find 4, 8 and 12 seconds gone, and the third
  // exceeds the limit of 10.
  vi.spyOn(performance, "now").mockImplementation(() => (time += 4000));
  await expect(edit("slow")).rejects.toMatchObject({ status: 413, code: "EDIT_TOO_LARGE" });
  vi.restoreAllMocks();
  expect(projects.snapshotFor(userId, id).tracks).toEqual([]);
  await edit("quick");
  expect(projects.snapshotFor(userId, id).tracks).toHaveLength(3);
  db.close();
});
