/*
 * Checks the group commit on a database in memory: changes made together are written together, one
 * that throws drops out alone, and on a full database the promises still agree with the table.
 */
import { expect, it, vi } from "vitest";
import { createGroupCommit } from "./groupCommit.ts";
import { openDatabase } from "./openDatabase.ts";

it("writes what came together, without what failed, and tells everybody when the disk is full", async () => {
  const db = openDatabase(":memory:");
  db.exec("CREATE TABLE texts (text TEXT) STRICT");
  const onLost = vi.fn();
  const commit = createGroupCommit(db, onLost);
  const insert = db.prepare<[string]>("INSERT INTO texts VALUES (?)");
  // Throws only after its insert, so a missing "b" shows that the insert was rolled back.
  const write = (text: string, failure?: Error) =>
    commit(() => {
      insert.run(text);
      if (failure) throw failure;
      return text;
    });
  const texts = () => db.prepare("SELECT text FROM texts").pluck().all();

  const refusal = new Error("no");
  expect(await Promise.allSettled([write("a"), write("b", refusal), write("c")])).toMatchObject([
    { value: "a" },
    { reason: refusal },
    { value: "c" },
  ]);
  expect([texts(), onLost.mock.calls.length]).toEqual([["a", "c"], 0]);

  // Allows no further page: the 100,000 characters can't fit, though a short text still might.
  db.pragma(`max_page_count = ${db.pragma("page_count", { simple: true })}`);
  const settled = await Promise.allSettled([write("d"), write("x".repeat(100_000)), write("e")]);
  // Leaves open whether "d" and "e" get through, but the table must hold just what was reported as
  // written.
  const kept = settled.flatMap((outcome) => (outcome.status === "fulfilled" ? [outcome.value] : []));
  expect(texts()).toEqual(["a", "c", ...kept]);
  expect(settled[1].status).toBe("rejected");
  db.close();
});
