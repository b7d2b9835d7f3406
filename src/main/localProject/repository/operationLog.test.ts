/*
 * Puts rows into the log, mostly by the helper and otherwise by plain SQL, and checks what the
 * queries make of them: numbering, order, lookup by client operation id, the meaning of each
 * status, and how far a publication reaches. A second project id shows here and there that nothing
 * leaks from one project into another.
 */
import { ClockError } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../testing/openTestStore.ts";
import { insertLogEntry, PROJECT_ID, testId } from "../testing/projects.ts";
import {
  activePublicationFence,
  findOperationByClientOpId,
  hasPendingLocalWork,
  hasUnsettledOperations,
  insertClientOperationKey,
  loadPendingOperations,
  nextLocalSequence,
} from "./operationLog.ts";

it("numbers the entries of each project on", () => {
  const store = openTestStore();
  expect(nextLocalSequence(store, PROJECT_ID)).toBe(1);
  // Inserted in reverse, so that the order 1, 2 below can't come from the order of insertion.
  insertLogEntry(store, { localSequence: 2 });
  insertLogEntry(store, { localSequence: 1 });
  // A tombstoned entry still occupies its number: the next is 5 + 1 = 6, although only 1 and 2 are
  // pending.
  insertLogEntry(store, { localSequence: 5, status: "tombstoned" });
  insertLogEntry(store, { projectId: testId(50) });
  expect(nextLocalSequence(store, PROJECT_ID)).toBe(6);
  expect(loadPendingOperations(store, PROJECT_ID).map(({ localSequence }) => localSequence)).toEqual([1, 2]);
});

it("finds an entry by each of its client operation ids, within its project", () => {
  const store = openTestStore();
  const id = insertLogEntry(store, { clientOpId: "first", metadata: { tool: "mixer" } });
  // Gives the entry a second id, as merging does. The entry that is found by it still reports
  // "first" as its own.
  insertClientOperationKey(store, PROJECT_ID, "merged", id, 1);
  const found = findOperationByClientOpId(store, PROJECT_ID, "merged");
  expect(found).toMatchObject({ id, clientOpId: "first", metadata: { tool: "mixer" } });
  // Without a remote revision the property is absent, not null or undefined.
  expect(found).not.toHaveProperty("remoteRevision");
  expect(findOperationByClientOpId(store, testId(50), "merged")).toBeNull();
  expect(() => insertClientOperationKey(store, PROJECT_ID, "merged", id, 1)).toThrow(/UNIQUE/);
});

// Status, source, then the expected answers: unsettled at all, and local work. The pending entry
// from "http" is the one where the two differ.
it.each([
  ["pending", "local", true, true],
  ["conflict", "local", true, true],
  ["pending", "http", true, false],
  ["confirmed", "local", false, false],
  ["tombstoned", "local", false, false],
] as const)("judges a %s entry from %s", (status, source, unsettled, localWork) => {
  const store = openTestStore();
  insertLogEntry(store, { status, source });
  expect(hasUnsettledOperations(store, PROJECT_ID)).toBe(unsettled);
  expect(hasPendingLocalWork(store, PROJECT_ID)).toBe(localWork);
});

it("takes an expected version as a clock, and refuses what can't be one", () => {
  const store = openTestStore();
  // The version sits in a different place in each operation: in the patch, among the updates, and
  // on the operation itself. The casts let values through that the types forbid.
  const expecting = (version: unknown) => [
    { type: "clip.update", clipId: testId(3), patch: { name: "A", expectedVersion: version } } as never,
    { type: "track.update", trackId: testId(2), updates: { version } } as never,
    { type: "clip.delete", clipId: testId(3), expectedVersion: version } as never,
  ];
  // Text that holds a whole number is converted, so "7" comes back as the number 7 in all three
  // places.
  insertLogEntry(store, { ops: expecting("7") });
  expect(loadPendingOperations(store, PROJECT_ID)[0].ops).toEqual(expecting(7));
  // A fraction can't be a clock. One such entry makes the whole load fail, although the first
  // entry is still good.
  const bad = insertLogEntry(store, { ops: expecting(1.5) });
  expect(() => loadPendingOperations(store, PROJECT_ID)).toThrow(ClockError);
  // The row now has two faults, and the message names the time, so that is judged before the
  // operations are.
  store.db.prepare("UPDATE project_operation_log SET operation_time = -1 WHERE id = ?").run(bad);
  expect(() => loadPendingOperations(store, PROJECT_ID)).toThrow(`Operation "${bad}" has no valid operation_time`);
});

it("knows how far an active publication reaches", () => {
  const store = openTestStore();
  expect(activePublicationFence(store, PROJECT_ID)).toBeNull();
  store.db.exec(`
    INSERT INTO local_project_catalog (project_id, lifecycle, name, created_at, updated_at)
      VALUES ('${PROJECT_ID}', 'publishing', 'Song', 1, 1);
    INSERT INTO publication_attempts (
      attempt_id, project_id, state, fenced_working_generation, fenced_local_sequence, fenced_snapshot_json,
      required_asset_ids_json, created_at, updated_at
    ) VALUES ('old', '${PROJECT_ID}', 'cancelled', 1, 2, '{}', '[]', 1, 1),
             ('new', '${PROJECT_ID}', 'blocked', 1, 7, '{}', '[]', 1, 1);
  `);
  // The cancelled attempt has the lower fence, 2, and would win if it counted; a blocked one is
  // still active, which gives 7.
  expect(activePublicationFence(store, PROJECT_ID)).toBe(7);
});
