import {
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  linkSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { rename } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { whenFree } from "@corvane/sound-catalog";
import Database from "better-sqlite3";
import { renameWhenFree } from "../userPreferences/replaceFile.ts";
import { DamagedDatabaseError, type DatabaseCheck, findDatabaseDamage, noteDatabaseDamage } from "./databaseDamage.ts";
import { endLog } from "./leftLog.ts";

// All projects are in one file. Sound copies of it stand beside it, each named with its time.

const KEPT_COPIES = 2;
const COPY_EVERY_MS = 24 * 60 * 60 * 1000;
const LOOK_EVERY_MS = 30_000;
/** An edit that can't be sent is noted anew at each try, for as long as the service can't be reached. */
const MOST_BUSY_LOOKS = 60;
/** A full disk or a damaged file stays so for a while, and each try reads all of it. */
const FAILURE_REST_MS = 60 * 60 * 1000;

export interface DatabaseCopy {
  readonly path: string;
  readonly madeAt: number;
}

/** The newest first. */
export function listDatabaseCopies(dbPath: string): DatabaseCopy[] {
  const prefix = `${basename(dbPath)}.copy-`;
  const folder = dirname(dbPath);
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((name) => name.startsWith(prefix) && /^\d+$/.test(name.slice(prefix.length)))
    .map((name) => ({ path: join(folder, name), madeAt: Number(name.slice(prefix.length)) }))
    .sort((one, other) => other.madeAt - one.madeAt);
}

/** Copies the database once a day for as long as it is open, if possible in a moment in which nothing was written to it. */
export function keepDatabaseCopies(db: Database.Database): void {
  const countChanges = db.prepare<[], number>("SELECT total_changes()").pluck();
  let changes = countChanges.get();
  let busyLooks = 0;
  let restsUntil = 0;
  const timer = setInterval(() => {
    if (!db.open) return clearInterval(timer);
    const before = changes;
    changes = countChanges.get();
    busyLooks = changes === before ? 0 : busyLooks + 1;
    if ((busyLooks > 0 && busyLooks < MOST_BUSY_LOOKS) || performance.now() < restsUntil) return;
    copyDatabaseWhenDue(db).catch((error) => {
      restsUntil = performance.now() + FAILURE_REST_MS;
      noteDatabaseDamage(error);
      console.warn("[local-project] The projects weren't copied:", error);
    });
  }, LOOK_EVERY_MS).unref();
}

/** Answers whether there is a new copy. */
export async function copyDatabaseWhenDue(db: Database.Database, now?: number): Promise<boolean> {
  // The first day's copy would else be that of an empty studio.
  return hasRows(db, "project_state") && copyWhenDue(db.name, (draft) => copyClosed(db, draft), isSoundDatabase, now);
}

/** It may be put in the database's place by hand. */
async function copyClosed(db: Database.Database, path: string): Promise<void> {
  await db.backup(path);
  const copy = new Database(path);
  try {
    endLog(copy);
  } finally {
    copy.close();
  }
}

/**
 * "write" puts the database's content into a draft beside it. A damaged one never takes the place of a sound copy. Answers
 * whether there is a new one.
 */
export async function copyWhenDue(
  dbPath: string,
  write: (draft: string) => Promise<unknown>,
  isSound: (path: string) => boolean,
  now: number = Date.now(),
): Promise<boolean> {
  const [latest] = listDatabaseCopies(dbPath);
  const draft = `${dbPath}.copy-draft`;
  // A clock that was set back is no reason to go without a copy.
  const isNew = latest && Math.abs(now - latest.madeAt) < COPY_EVERY_MS;
  if (isNew || copying.has(dbPath)) return false;
  copying.add(dbPath);
  try {
    rmSync(draft, { force: true });
    await write(draft);
    if (!isSound(draft)) throw new DamagedDatabaseError(`"${dbPath}" is damaged.`);
    await whenFree(() => rename(draft, `${dbPath}.copy-${now}`));
    // Those of a clock that was ahead would pass for newer ones until their time comes.
    const copies = listDatabaseCopies(dbPath);
    const kept = copies.filter(({ madeAt }) => madeAt <= now).slice(0, KEPT_COPIES);
    for (const copy of copies) if (!kept.includes(copy)) rmSync(copy.path);
    return true;
  } finally {
    rmSync(draft, { force: true });
    copying.delete(dbPath);
  }
}

const copying = new Set<string>();

/** A database without any row in the table isn't worth going back to. */
export function isSoundDatabase(path: string, table = "project_state", check: DatabaseCheck = "quick_check"): boolean {
  try {
    const db = new Database(path, { fileMustExist: true });
    try {
      return findDatabaseDamage(db, check) === undefined && hasRows(db, table);
    } finally {
      db.close();
    }
  } catch {
    return false;
  }
}

const hasRows = (db: Database.Database, table: string): boolean =>
  db.prepare(`SELECT 1 FROM ${table} LIMIT 1`).get() !== undefined;

/** An emptied or lost file would become a new database, as if there had never been a project. */
export function assertNotEmptied(dbPath: string): void {
  const isEmpty = !statSync(dbPath, { throwIfNoEntry: false })?.size;
  if (isEmpty && listDatabaseCopies(dbPath).length > 0) {
    throw new DamagedDatabaseError("The file with the projects is empty or gone.");
  }
}

/** Puts the copy in the database's place, and answers where the damaged file is kept. */
export const restoreDatabaseCopy = (dbPath: string, copy: DatabaseCopy): string =>
  replaceDatabase(dbPath, (draft) => copyFileSync(copy.path, draft));

/**
 * Puts what `write` has written in the database's place, and answers where the former file is kept. It needs no room for
 * that one, and whatever ends it leaves one of the two in the place.
 */
export function replaceDatabase(dbPath: string, write: (draft: string) => void): string {
  const former = `${dbPath}.damaged-${Date.now()}`;
  const draft = `${dbPath}.copy-draft`;
  try {
    write(draft);
    const file = openSync(draft, "r+");
    fsyncSync(file);
    closeSync(file);
    if (existsSync(dbPath)) keepUnder(former, dbPath);
    // What was last written may still stand in there, and must not get into the other file.
    if (existsSync(`${dbPath}-wal`)) renameSync(`${dbPath}-wal`, `${former}-wal`);
    rmSync(`${dbPath}-shm`, { force: true });
    renameWhenFree(draft, dbPath);
    return former;
  } finally {
    rmSync(draft, { force: true });
  }
}

function keepUnder(name: string, path: string): void {
  try {
    linkSync(path, name);
  } catch {
    // Some disks know no second name for a file.
    copyFileSync(path, name);
  }
}
