/*
 * Keeps a build away from a database with a higher version than it knows. The check at the start
 * compares the stored version, stamps the program's own version if the database may be used, and
 * remembers the answer in the module. Later callers ask for that status or let it throw.
 */
import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import Database from "better-sqlite3";
import { CREATE_SCHEMA_META_TABLE } from "./repository/schema/projectTables.ts";

export const LOCAL_PROJECT_DB_VERSION = 20;

export type ProfileStatus =
  | { readonly locked: false }
  | { readonly locked: true; readonly storedDbVersion: number; readonly lastAppVersion: string | null };

/** Thrown by a build that would damage what a newer one has written. */
export class ProfileTooNewError extends Error {
  override readonly name = "ProfileTooNewError";
  readonly storedDbVersion: number;
  readonly lastAppVersion: string | null;

  constructor(storedDbVersion: number, lastAppVersion: string | null) {
    super(
      `This profile was written by Corvane Studio ${lastAppVersion ?? "a newer build"} (database version ` +
        `${storedDbVersion}); this build supports up to ${LOCAL_PROJECT_DB_VERSION}.`,
    );
    this.storedDbVersion = storedDbVersion;
    this.lastAppVersion = lastAppVersion;
  }
}

/**
 * Unlocked until a check has run, so the check must come before anything that relies on this.
 */
let status: ProfileStatus = { locked: false };

export function getProfileStatus(): ProfileStatus {
  return status;
}

export function assertProfileUnlocked(): void {
  if (status.locked) throw new ProfileTooNewError(status.storedDbVersion, status.lastAppVersion);
}

/** Decides once, before anything else opens the database, whether this build may use it. */
export function checkLocalProfile(dbPath: string, appVersion: string): ProfileStatus {
  mkdirSync(dirname(dbPath), { recursive: true });
  const db = new Database(dbPath);
  try {
    // Has to come before the stamp: a locked profile keeps the version of the program that wrote
    // it, which the message names.
    assertProfileNotNewer(db);
    writeSchemaMeta(db, "last_app_version", appVersion);
    status = { locked: false };
  } catch (error) {
    // Only a database that is too new becomes a status. Other errors go to the caller and leave
    // the earlier status in place.
    if (!(error instanceof ProfileTooNewError)) throw error;
    const { storedDbVersion, lastAppVersion } = error;
    status = { locked: true, storedDbVersion, lastAppVersion };
  } finally {
    db.close();
  }
  return status;
}

export function assertProfileNotNewer(db: Database.Database): void {
  // A new file has no such table, and the query below would fail without it.
  db.exec(CREATE_SCHEMA_META_TABLE);
  // A missing stamp counts as 0. Text that doesn't begin with a number gives NaN, which is never
  // greater, so such a database passes.
  const storedDbVersion = Number.parseInt(readSchemaMeta(db, "db_version") ?? "0", 10);
  if (storedDbVersion > LOCAL_PROJECT_DB_VERSION) {
    throw new ProfileTooNewError(storedDbVersion, readSchemaMeta(db, "last_app_version"));
  }
}

export function readSchemaMeta(db: Database.Database, key: string): string | null {
  const value = db.prepare<[string], string>("SELECT value FROM schema_meta WHERE key = ?").pluck().get(key);
  return value ?? null;
}

/**
 * Inserts the key or replaces its value, so there is one row for each key.
 */
export function writeSchemaMeta(db: Database.Database, key: string, value: string): void {
  db.prepare(
    "INSERT INTO schema_meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value",
  ).run(key, value);
}
