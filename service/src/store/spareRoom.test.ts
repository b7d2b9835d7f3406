/*
 * Checks that the spare file is given up when the disk is full, and that the work is then tried
 * once more. An error with SQLite's code stands for the full disk.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { openDatabase } from "./openDatabase.ts";
import { holdSpareRoom, writeWithSpareRoom } from "./spareRoom.ts";

it("gives the room that it holds to what has to be written on a full disk", () => {
  const folder = mkdtempSync(join(tmpdir(), "spare-room-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const db = openDatabase(join(folder, "service.db"));
  onTestFinished(() => void db.close());
  const before = readdirSync(folder);
  holdSpareRoom(db);
  // Found by comparison, so the test needn't know its name.
  const [spare] = readdirSync(folder).filter((name) => !before.includes(name));
  const writeInto = (isFull: () => boolean) => () => {
    if (isFull()) throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
  };
  // Full while the spare file exists: the first try fails and removes it, the second succeeds.
  expect(
    writeWithSpareRoom(
      db,
      writeInto(() => existsSync(join(folder, spare!))),
    ),
  ).toBe(true);
  expect(
    writeWithSpareRoom(
      db,
      writeInto(() => true),
    ),
  ).toBe(false);
});
