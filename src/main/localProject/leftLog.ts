import { closeSync, openSync, readSync, renameSync, rmSync, statSync } from "node:fs";
import type Database from "better-sqlite3";

// What was written last stands in a log beside the database until that is closed. A studio that is killed leaves it there, and
// SQLite takes it for that of whatever file lies in the place: it would write it into a backup that was put back. So the file
// says whether it was closed. One of an earlier build says neither.

const CLOSED = 1;
const OPEN = 2;
/** Where a database has its "user_version". */
const MARK_AT = 60;

/** To be called before anything that must not get lost is written. */
export function markOpen(db: Database.Database): void {
  if (readMark(db.name) === OPEN) return;
  mark(db, OPEN);
  // Whoever reads it meanwhile keeps the mark in the log.
  if (readMark(db.name) === CLOSED) {
    throw Object.assign(new Error("Another program reads the database."), { code: "SQLITE_BUSY" });
  }
}

/** In a step of its own: a log in which anything else waits still belongs to the file. */
export const markClosed = (db: Database.Database): void => mark(db, CLOSED);

function mark(db: Database.Database, state: number): void {
  db.pragma("wal_checkpoint(TRUNCATE)");
  db.pragma(`user_version = ${state}`);
  db.pragma("wal_checkpoint(TRUNCATE)");
}

/** Keeps a log that another file has left under another name. Must come before the database is opened. */
export function putForeignLogAside(dbPath: string): void {
  const log = `${dbPath}-wal`;
  if (!statSync(log, { throwIfNoEntry: false })?.size || readMark(dbPath) !== CLOSED) return;
  const kept = `${dbPath}.left-${Date.now()}-wal`;
  renameSync(log, kept);
  rmSync(`${dbPath}-shm`, { force: true });
  console.warn(`[local-project] Another file was put in the database's place. What was left of the former: "${kept}".`);
}

function readMark(dbPath: string): number | undefined {
  if (!statSync(dbPath, { throwIfNoEntry: false })) return undefined;
  const file = openSync(dbPath, "r");
  try {
    const bytes = Buffer.alloc(4);
    return readSync(file, bytes, 0, 4, MARK_AT) === 4 ? bytes.readUInt32BE() : undefined;
  } finally {
    closeSync(file);
  }
}
