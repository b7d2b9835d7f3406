/*
 * Runs a project's stored conflict through writing, overwriting, blocking, clearing and settling,
 * with a store opened anew in each test. The first tests write contexts directly and read them
 * back; the later ones insert log entries first, because the affected ids and the settling depend
 * on the entries' status. Where the context alone doesn't show the outcome, the tables are queried
 * directly.
 */
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { insertLogEntry, PROJECT_ID, testSnapshot } from "../../testing/projects.ts";
import {
  blockProjectSync,
  clearConflictContext,
  readConflictContext,
  setConflictContext,
  writeConflictContext,
} from "./conflictContext.ts";
import { clearConflictContextWhenSettled, persistConflict } from "./replayConflict.ts";

const conflict = { conflictedClientOpIds: ["op"], reason: "Clip is gone", occurredAt: 10, snapshot: testSnapshot() };
const syncBlocked = "cloud_history_needs_repair";

it("keeps one conflict for each project until it is cleared", () => {
  const store = openTestStore();
  // Both writes go to the same project, so the second replaces the row: "Clip is gone" is read
  // back, not "First".
  writeConflictContext(store, PROJECT_ID, { ...conflict, reason: "First" }, ["a"]);
  writeConflictContext(store, PROJECT_ID, conflict, ["b"]);
  expect(readConflictContext(store, PROJECT_ID)).toEqual(conflict);
  clearConflictContext(store, PROJECT_ID);
  expect(readConflictContext(store, PROJECT_ID)).toBeNull();
});

it("doesn't lose a sync block to a later conflict or to clearing", () => {
  const store = openTestStore();
  writeConflictContext(store, PROJECT_ID, { ...conflict, syncBlocked }, ["a"]);
  // This context carries no block. The expected result has one all the same, because the write
  // takes it over from the stored row.
  writeConflictContext(store, PROJECT_ID, { ...conflict, occurredAt: 20 }, ["b"]);
  expect(readConflictContext(store, PROJECT_ID)).toEqual({ ...conflict, occurredAt: 20, syncBlocked });
  // The row isn't deleted here but cut down to the block: the snapshot and the ids go, the reason
  // is replaced, and the time stays at 20.
  clearConflictContext(store, PROJECT_ID);
  expect(readConflictContext(store, PROJECT_ID)).toEqual({
    conflictedClientOpIds: [],
    reason: "cloud history needs repair",
    occurredAt: 20,
    syncBlocked,
  });
  expect(store.db.prepare("SELECT affected_operation_ids_json FROM project_conflicts").pluck().get()).toBe("[]");
});

it("blocks a project's sync and keeps what is known of its conflict", () => {
  const store = openTestStore();
  const waiting = insertLogEntry(store, { queued: true });
  // A confirmed entry needs no sending, so its id must not turn up among the affected ones below.
  insertLogEntry(store, { status: "confirmed" });
  setConflictContext(store, PROJECT_ID, conflict);
  blockProjectSync(store, PROJECT_ID, 30);
  const reason = "cloud history needs repair";
  // The ids and the snapshot come from the earlier conflict, while the reason and the time are
  // those of the block.
  expect(readConflictContext(store, PROJECT_ID)).toEqual({ ...conflict, reason, occurredAt: 30, syncBlocked });
  const affected = store.db.prepare("SELECT affected_operation_ids_json FROM project_conflicts").pluck();
  expect(affected.get()).toBe(JSON.stringify([waiting]));
});

it("puts an entry that no longer applies into conflict, in the log and in the outbox", () => {
  const store = openTestStore();
  const failed = insertLogEntry(store, { queued: true });
  const other = insertLogEntry(store, { queued: true });
  persistConflict(store, PROJECT_ID, conflict, failed);
  const states = store.db.prepare(
    `SELECT log.id, status, state, last_error FROM project_operation_log AS log
     JOIN sync_outbox ON operation_id = log.id ORDER BY local_sequence`,
  );
  expect(states.all()).toEqual([
    { id: failed, status: "conflict", state: "conflict", last_error: "Clip is gone" },
    { id: other, status: "pending", state: "pending", last_error: null },
  ]);
  // Changes nothing yet, as the log still has an entry in conflict.
  clearConflictContextWhenSettled(store, PROJECT_ID);
  expect(readConflictContext(store, PROJECT_ID)).toEqual(conflict);
  store.db.exec("UPDATE project_operation_log SET status = 'pending'");
  clearConflictContextWhenSettled(store, PROJECT_ID);
  expect(readConflictContext(store, PROJECT_ID)).toBeNull();
});
