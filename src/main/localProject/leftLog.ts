import { closeSync, openSync, readSync, renameSync, rmSync, statSync } from "node:fs";
import Database from "better-sqlite3";

// What was written last stands in a log beside the database until that is closed. A studio that is killed leaves it there, and
// SQLite takes it for that of whatever file lies in the place: it would write it into a backup that was put back. So the file
// says whether it was closed. One of an earlier build says neither.

const CLOSED = 1;
const OPEN = 2;
/** Where a database has its "user_version". */
const MARK_AT = 60;

/** To be called before anything that must not get lost is written. */
export function markOpen(db: Database.Database): void {
  const former = db.pragma("user_version", { simple: true });
  if (former === OPEN) return;
  // Whoever reads it meanwhile keeps the mark in the log.
  if (!mark(db, OPEN) && former === CLOSED) throw inUse();
}

function inUse(): Error {
  const advice = "Another program reads the file that holds your projects. Close it, then open Corvane Studio again.";
  return Object.assign(new Error(advice), { code: "SQLITE_BUSY" });
}

/** In a step of its own: a log in which anything else waits still belongs to the file. */
export const markClosed = (db: Database.Database): void => void mark(db, CLOSED);

/** Answers whether the mark is in the file itself. */
function mark(db: Database.Database, state: number): boolean {
  db.pragma("wal_checkpoint(TRUNCATE)");
  db.pragma(`user_version = ${state}`);
  const [{ busy }] = db.pragma("wal_checkpoint(TRUNCATE)") as [{ busy: number }];
  return busy === 0;
}

/** Keeps a log that another file has left under another name. Must come before the database is opened. */
export function putForeignLogAside(dbPath: string): void {
  const log = `${dbPath}-wal`;
  if (!statSync(log, { throwIfNoEntry: false })?.size || readMark(dbPath) !== CLOSED) return;
  const kept = `${dbPath}.left-${Date.now()}-wal`;
  renameSync(log, kept);
  if (isOpenElsewhere(dbPath)) {
    // Then the log is that program's, which would write it into the file at its end, over all that came since.
    renameSync(kept, log);
    throw inUse();
  }
  rmSync(`${dbPath}-shm`, { force: true });
  console.warn(`[local-project] Another file was put in the database's place. What was left of the former: "${kept}".`);
}

/** Only without a log in its place: this would write it into the file. */
function isOpenElsewhere(dbPath: string): boolean {
  const db = new Database(dbPath, { timeout: 0 });
  try {
    db.pragma("locking_mode = EXCLUSIVE");
    db.pragma("user_version");
    return false;
  } catch (error) {
    // What else is wrong with the file is found when it is opened.
    return (error as { code?: unknown }).code === "SQLITE_BUSY";
  } finally {
    db.close();
  }
}

/** Never while the database is open: to close the file takes SQLite's locks away, and others may then delete its log. */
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
