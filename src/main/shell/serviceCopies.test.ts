/*
 * Damages SQLite files in several ways and checks which way on `keepServiceCopies` offers, and
 * that the stored user is kept wherever the tables or a copy still hold it. The first test runs
 * the real service program again and again on one folder, so each round builds on the files that
 * the last one left. The second puts a plain object in the service's place, to steer when it runs
 * and how it fails. Both fake only the intervals, to jump to the five-minute look.
 */
import { randomUUID } from "node:crypto";
import { copyFileSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageBox } from "@corvane/desktop";
import Database from "better-sqlite3";
import { expect, it, onTestFinished, vi } from "vitest";
import { createLocalService, type LocalService } from "./localService.ts";
import { keepServiceCopies } from "./serviceCopies.ts";

const PROGRAM = join(import.meta.dirname, "..", "..", "..", "service", "src", "main.ts");

it("copies what the service keeps, and goes on with the copy when the file is damaged", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), "service-copies-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, "port"), String(20_000 + (process.pid % 10_000)));
  const database = join(folder, "service.db");
  const copies = () => readdirSync(folder).filter((name) => /copy-\d+$/.test(name));
  const message = vi.fn(async (_: MessageBox) => 0);

  // Each round gets its own `keepServiceCopies`, as one of them asks only once. It is set up
  // before the start, so that damage found while starting reaches it.
  const whileRunning = async (work: (service: LocalService) => Promise<void> = async () => {}) => {
    const service = createLocalService(PROGRAM, folder);
    keepServiceCopies(service, { dialogs: { message } as never, onRepaired: () => {} });
    service.start(() => {});
    await vi.waitFor(() => expect(service.isRunning()).toBe(true));
    await work(service);
    await service.stop();
  };
  const userId = randomUUID();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  await whileRunning(async (service) => {
    await service.askAsOwner("/local/session", { userId });
    vi.advanceTimersByTime(5 * 60 * 1000);
    await vi.waitFor(() => expect(copies()).toHaveLength(1));
  });
  vi.useRealTimers();
  const usersIn = (path: string) => {
    const db = new Database(path);
    try {
      return db.prepare("SELECT id FROM users").pluck().all();
    } finally {
      db.close();
    }
  };

  // In all three the tables can't be taken over, so `findWayOn` falls back to the copy made in the
  // first run.
  const damages = [
    () => writeFileSync(database, ""),
    () => writeFileSync(database, "x".repeat(10_000)),
    // This one can still be opened.
    () => {
      const db = new Database(database);
      // better-sqlite3 otherwise refuses writes to the schema table.
      db.unsafeMode(true);
      db.exec("PRAGMA writable_schema = ON; UPDATE sqlite_schema SET rootpage = 3 WHERE name = 'users'");
      db.close();
    },
  ];
  for (const damage of damages) {
    damage();
    message.mockClear();
    await whileRunning();
    expect(message).toHaveBeenCalledOnce();
    expect(message.mock.lastCall?.[0].buttons[0]).toMatch(/^Open the copy of today/);
    expect(usersIn(database)).toContain(userId);
  }
  expect(readdirSync(folder).filter((name) => /damaged-\d+$/.test(name))).toHaveLength(damages.length);

  // With wrong indexes no copy counts as sound any more. Their tables are still whole, so a copy
  // put in the database's place gets "Repair", while the unreadable file after it has nothing left
  // but "Begin anew".
  for (const name of copies()) {
    swapIndexes(join(folder, name), "tokens_of_session", "sqlite_autoindex_session_tokens_1");
  }
  copyFileSync(join(folder, copies()[0]!), database);
  await whileRunning();
  expect(message.mock.lastCall?.[0].buttons[0]).toBe("Repair");
  expect(usersIn(database)).toContain(userId);

  writeFileSync(database, "x".repeat(10_000));
  await whileRunning();
  expect(message.mock.lastCall?.[0].buttons[0]).toBe("Begin anew");
  expect(message.mock.lastCall?.[0].detail).toContain("the studio can’t start without it");
});

it("asks also when the damage was found while the service still ran, and says when the file can't be replaced", async () => {
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  const dataFolder = mkdtempSync(join(tmpdir(), "service-copies-test-"));
  onTestFinished(() => rmSync(dataFolder, { recursive: true, force: true }));
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const [message, error] = [vi.fn(async () => 0), vi.fn()];
  const repair = async () => {
    throw Object.assign(new Error("no room"), { code: "ENOSPC" });
  };
  const askAsOwner = vi.fn(async () => {
    const draft = join(dataFolder, "service.db.copy-draft");
    const db = new Database(draft);
    // The two values have to differ: with equal ones, each index would still be right after the
    // swap.
    db.exec("CREATE TABLE users (id UNIQUE, email UNIQUE); INSERT INTO users VALUES (1, 2)");
    db.close();
    swapIndexes(draft, "sqlite_autoindex_users_1", "sqlite_autoindex_users_2");
  });
  const isRunning = vi.fn(() => true);
  const onDamage = vi.fn();
  keepServiceCopies({ dataFolder, isRunning, askAsOwner, onDamage, repair } as never, {
    dialogs: { message, error } as never,
    onRepaired: () => {},
  });
  vi.advanceTimersByTime(5 * 60 * 1000);
  await vi.waitFor(() => expect(console.warn).toHaveBeenCalled());
  // There is no `service.db` in this folder, so only a new file could be offered, and that isn't
  // done while the service runs.
  expect(message).not.toHaveBeenCalled();
  // What has failed is tried again later and later.
  vi.advanceTimersByTime(5 * 60 * 1000);
  // The first failure sets `looksToNextTry` to 2: the look at ten minutes counts it down to 1, the
  // one at fifteen to 0, and tries.
  expect(askAsOwner).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(5 * 60 * 1000);
  expect(askAsOwner).toHaveBeenCalledTimes(2);
  isRunning.mockReturnValue(false);
  // Calls what was registered with `onDamage`. It asks before its first wait, so the question can
  // be checked at once.
  onDamage.mock.lastCall![0]();
  expect(message).toHaveBeenCalledOnce();
  await vi.waitFor(() => expect(error).toHaveBeenCalledWith(expect.any(String), expect.stringMatching("disk is full")));
});

/** Each of the two then has the other's entries, as many as before. */
function swapIndexes(path: string, one: string, other: string): void {
  const db = new Database(path);
  db.unsafeMode(true);
  const indexes = `('${one}', '${other}')`;
  // Root pages 5 and 7, say, add up to 12: 5 becomes 12 - 5 = 7, and 7 becomes 5.
  db.exec(`PRAGMA writable_schema = ON;
    UPDATE sqlite_schema SET rootpage = (SELECT sum(rootpage) FROM sqlite_schema WHERE name IN ${indexes}) - rootpage
    WHERE name IN ${indexes}`);
  db.close();
}
