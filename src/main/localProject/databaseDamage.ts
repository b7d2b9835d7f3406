import { existsSync, rmSync, writeFileSync } from "node:fs";
import Database from "better-sqlite3";
import { sqliteErrorCode } from "./sqliteErrors.ts";

/** With the code that SQLite gives to what it finds itself, so that both are told and followed up alike. */
export class DamagedDatabaseError extends Error {
  override readonly name = "DamagedDatabaseError";
  readonly code = "SQLITE_CORRUPT";
}

export const isDatabaseDamage = (error: unknown): boolean =>
  /^SQLITE_(CORRUPT|NOTADB)/.test(sqliteErrorCode(error) ?? "");

/** The texts that a project is made of. They fill most of the file, and SQLite doesn't look into them. */
const PROJECT_TEXTS = [
  ["project_state", "confirmed_snapshot_json"],
  ["project_state", "working_snapshot_json"],
  ["project_operation_log", "ops_json"],
] as const;

/** Reads one of the texts that a project is made of. */
export function parseProjectText(json: string) {
  try {
    return JSON.parse(json);
  } catch (cause) {
    throw new DamagedDatabaseError("A project's text is damaged.", { cause });
  }
}

/** The full check compares the indexes with their tables, too, and takes half as long again. */
export type DatabaseCheck = "quick_check" | "integrity_check";

/** What is wrong with a database, if anything is. */
export function findDatabaseDamage(db: Database.Database, check: DatabaseCheck): string | undefined {
  const fault = db.pragma(`${check}(1)`, { simple: true });
  if (fault !== "ok") return String(fault);
  const isKnown = db.prepare("SELECT 1 FROM pragma_table_info(?) WHERE name = ?");
  const damaged = PROJECT_TEXTS.find(
    ([table, column]) =>
      isKnown.get(table, column) && db.prepare(`SELECT 1 FROM ${table} WHERE NOT json_valid(${column})`).get(),
  );
  return damaged && `A text in ${damaged.join(".")} is damaged.`;
}

interface FollowedDatabase {
  readonly dbPath: string;
  readonly tell: (isGone: boolean) => void;
  isTold: boolean;
}

let followed: FollowedDatabase | undefined;

/** Hears of the first damage that is found while the studio runs. */
export function onDatabaseDamage(dbPath: string, tell: (isGone: boolean) => void): void {
  followed = { dbPath, tell, isTold: false };
}

/** For whoever has an error: SQLite says the same of a file whose disk was removed as of a damaged one. */
export const isDatabaseGone = (): boolean => followed !== undefined && !existsSync(followed.dbPath);

/** Ignores any other error. */
export function noteDatabaseDamage(error: unknown): void {
  if (!followed || followed.isTold || !isDatabaseDamage(error)) return;
  followed.isTold = true;
  const isGone = isDatabaseGone();
  try {
    if (!isGone) writeFileSync(suspicionOf(followed.dbPath), "");
  } catch (failure) {
    console.warn("[local-project] The damage couldn't be noted for the next start:", failure);
  }
  followed.tell(isGone);
}

/** A database opens without most of it being read. So one that was found damaged before is looked through. */
export function assertNotSuspected(dbPath: string): void {
  if (!existsSync(suspicionOf(dbPath)) || !existsSync(dbPath)) return;
  const db = new Database(dbPath);
  try {
    const fault = findDatabaseDamage(db, "integrity_check");
    if (fault) throw new DamagedDatabaseError(fault);
  } finally {
    db.close();
  }
  rmSync(suspicionOf(dbPath));
}

const suspicionOf = (dbPath: string): string => `${dbPath}.suspected`;
