import { closeSync, openSync, readSync, renameSync, rmSync, statSync } from "node:fs";
import type Database from "better-sqlite3";
import { sqliteErrorCode } from "./sqliteErrors.ts";

// What was written last stands in a log beside the database until that is closed. A studio that is killed leaves it there, and
// SQLite takes it for that of whatever file lies in the place: it would write it into a backup that was put back. So a file is
// closed as one that has no log. Every build, also an earlier one, says so in the file before it begins one.

/** Where SQLite has its "write version", which says how the file is written. */
const WRITE_VERSION_AT = 18;
const WITHOUT_LOG = 1;

/** To be called before anything that must not get lost is written. */
export function beginLog(db: Database.Database): void {
  db.pragma("journal_mode = WAL");
  // A former build had its own mark here, and by that would take this log for a foreign one.
  if (db.pragma("user_version", { simple: true }) === 0) return;
  db.pragma("user_version = 0");
  db.pragma("wal_checkpoint(TRUNCATE)");
}

export function endLog(db: Database.Database): void {
  db.pragma("wal_checkpoint(TRUNCATE)");
  try {
    db.pragma("journal_mode = DELETE");
  } catch (error) {
    // Another program has it open, and goes on with the log.
    if (sqliteErrorCode(error) !== "SQLITE_BUSY") throw error;
  }
}

/** Keeps a log that another file has left under another name. Must come before the database is opened. */
export function putForeignLogAside(dbPath: string): void {
  const log = `${dbPath}-wal`;
  if (!statSync(log, { throwIfNoEntry: false })?.size || !isWithoutLog(dbPath)) return;
  const kept = `${dbPath}.left-${Date.now()}-wal`;
  renameSync(log, kept);
  rmSync(`${dbPath}-shm`, { force: true });
  console.warn(`[local-project] Another file was put in the database's place. What was left of the former: "${kept}".`);
}

/** Never while the database is open: to close the file takes SQLite's locks away, and others may then delete its log. */
function isWithoutLog(dbPath: string): boolean {
  if (!statSync(dbPath, { throwIfNoEntry: false })) return false;
  const file = openSync(dbPath, "r");
  try {
    const version = Buffer.alloc(1);
    readSync(file, version, 0, 1, WRITE_VERSION_AT);
    return version[0] === WITHOUT_LOG;
  } finally {
    closeSync(file);
  }
}
