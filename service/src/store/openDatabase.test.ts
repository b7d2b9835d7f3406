/*
 * Plays through two copies of a database in a temporary folder. One is copied together with its
 * write-ahead log, as a killed service would leave it; the other is a properly closed backup with
 * that same log laid beside it. Opening the first has to bring in what the log holds, opening the
 * second has to set the log aside.
 */
import { copyFileSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { closeDatabase, openDatabase, type ServiceDatabase } from "./openDatabase.ts";

it("opens a backup as it is that is put back after the service was killed, and what a killed one has written", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), "service-database-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [path, backup, killed] = ["service.db", "backup.db", "killed.db"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  const addUser = (db: ServiceDatabase, id: string) => db.prepare("INSERT INTO users VALUES (?, '', 0)").run(id);
  const usersIn = (file: string) => {
    const db = openDatabase(file);
    onTestFinished(() => void db.close());
    return db.prepare("SELECT id FROM users ORDER BY id").pluck().all();
  };

  const first = openDatabase(path);
  addUser(first, "backed up");
  closeDatabase(first);
  copyFileSync(path, backup);
  const second = openDatabase(path);
  onTestFinished(() => void second.close());
  addUser(second, "later");
  // `second` must still be open here: closing it would remove the log that both copies need.
  copyFileSync(path, killed);
  for (const file of [killed, backup]) copyFileSync(`${path}-wal`, `${file}-wal`);

  expect(usersIn(killed)).toEqual(["backed up", "later"]);
  expect(usersIn(backup)).toEqual(["backed up"]);
  // Only the backup's log was renamed.
  expect(readdirSync(folder).filter((name) => name.includes(".left-"))).toHaveLength(1);
});
