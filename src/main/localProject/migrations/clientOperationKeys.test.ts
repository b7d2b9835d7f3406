/*
 * Checks the backfill by removing keys and having them written again from the log, first for
 * entries without any key, then for all. A clash between two entries has to undo the whole run.
 */
import { expect, it } from "vitest";
import { openTestStore } from "../testing/openTestStore.ts";
import { insertLogEntry } from "../testing/projects.ts";
import { backfillClientOperationKeys } from "./clientOperationKeys.ts";

const merged = (...ids: unknown[]) => ({ __coalescedClientOpIds: ids });

it("leads every client operation id to its entry again", () => {
  const store = openTestStore();
  // The 3 isn't a string and gets no key; neither does "e" below, which isn't in a list.
  const id = insertLogEntry(store, { clientOpId: "a", metadata: merged("b", 3, "c") });
  insertLogEntry(store, { clientOpId: "d", metadata: { __coalescedClientOpIds: "e" } });
  const keys = store.db.prepare("SELECT client_op_id, operation_id = ? FROM client_operation_keys ORDER BY 1").raw();
  const all = [
    ["a", 1],
    ["b", 1],
    ["c", 1],
    ["d", 0],
  ];
  store.db.exec("DELETE FROM client_operation_keys");
  backfillClientOperationKeys(store, { all: false });
  expect(keys.all(id)).toEqual(all);
  // The entry still has keys for "a" and "b", so only the full run looks at it and finds "c"
  // missing.
  store.db.exec("DELETE FROM client_operation_keys WHERE client_op_id = 'c'");
  backfillClientOperationKeys(store);
  expect(keys.all(id)).toEqual(all);
});

it("refuses an id that two entries of a project answer for", () => {
  const store = openTestStore();
  const first = insertLogEntry(store, { clientOpId: "a" });
  const second = insertLogEntry(store, { clientOpId: "b", metadata: merged("c", "a") });
  expect(() => backfillClientOperationKeys(store)).toThrow(
    `Client operation key invariant violation during schema-v11 backfill: project "00000000-0000-4000-8000-000000000001", ` +
      `clientOpId "a" maps to operations "${first}" and "${second}"`,
  );
  // "c" was inserted before "a" clashed; a count of 2 shows it was rolled back.
  expect(store.db.prepare("SELECT COUNT(*) FROM client_operation_keys").pluck().get()).toBe(2);
});
