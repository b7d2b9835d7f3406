import { existsSync, rmSync, writeFileSync } from "node:fs";
import Database from "better-sqlite3";
import { sqliteErrorCode } from "./sqliteErrors.ts";

export class DamagedDatabaseError extends Error {
  override readonly name = "DamagedDatabaseError";
}

export const isDatabaseDamage = (error: unknown): boolean =>
  error instanceof DamagedDatabaseError || /^SQLITE_(CORRUPT|NOTADB)/.test(sqliteErrorCode(error) ?? "");

let followed: { readonly dbPath: string; readonly tell: () => void } | undefined;

/** Hears of the first damage that is found while the studio runs. */
export function onDatabaseDamage(dbPath: string, tell: () => void): void {
  followed = { dbPath, tell };
}

/** Ignores any other error. */
export function noteDatabaseDamage(error: unknown): void {
  if (!followed || !isDatabaseDamage(error)) return;
  const { dbPath, tell } = followed;
  followed = undefined;
  try {
    writeFileSync(suspicionOf(dbPath), "");
  } catch (failure) {
    console.warn("[local-project] The damage couldn't be noted for the next start:", failure);
  }
  tell();
}

/** A database opens without most of it being read. So one that was found damaged before is looked through. */
export function assertNotSuspected(dbPath: string): void {
  if (!existsSync(suspicionOf(dbPath)) || !existsSync(dbPath)) return;
  const db = new Database(dbPath);
  try {
    const fault = db.pragma("integrity_check(1)", { simple: true });
    if (fault !== "ok") throw new DamagedDatabaseError(String(fault));
  } finally {
    db.close();
  }
  rmSync(suspicionOf(dbPath));
}

const suspicionOf = (dbPath: string): string => `${dbPath}.suspected`;
