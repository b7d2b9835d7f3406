/*
 * Checks which databases this build may open, what is left of one it may not, and how the shared
 * repository is opened and closed. Profiles are real files in temporary directories, stamped by
 * hand with versions. The lock status is kept by the module and outlives a test, so it is reset
 * after each one.
 */
import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { afterEach, describe, expect, it } from "vitest";
import { closeLocalProjectRepository, getLocalProjectRepository } from "./localProjectRepository.ts";
import { checkLocalProfile, getProfileStatus, ProfileTooNewError, readSchemaMeta } from "./profileGuard.ts";
import { openStore } from "./repository/openStore.ts";
import { temporaryDirectory } from "./testing/openTestStore.ts";
import { setUserDataDirectory } from "./userDataDirectory.ts";

/**
 * The first check creates the file and its schema_meta table; the stamps then replace what it
 * wrote. The user data directory is set as well, so that the shared repository finds this very
 * profile.
 */
function profileWith(stamps: Record<string, string>): string {
  const directory = temporaryDirectory();
  const dbPath = join(directory, "ravo-local.db");
  checkLocalProfile(dbPath, "1.0.0");
  const db = new Database(dbPath);
  for (const [key, value] of Object.entries(stamps)) {
    db.prepare("INSERT OR REPLACE INTO schema_meta VALUES (?, ?)").run(key, value);
  }
  db.close();
  setUserDataDirectory(directory);
  return dbPath;
}

const tableNames = (db: Database.Database) =>
  db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'").pluck().all();

afterEach(() => {
  closeLocalProjectRepository();
  // Back to a status that the other tests expect.
  checkLocalProfile(join(temporaryDirectory(), "ravo-local.db"), "1.0.0");
});

describe("the profile guard", () => {
  it("makes a new profile with nothing but the version of the program", () => {
    // Neither "new" nor "profile" exists yet, so the check has to make both.
    const dbPath = join(temporaryDirectory(), "new", "profile", "ravo-local.db");
    expect(checkLocalProfile(dbPath, "1.2.3")).toEqual({ locked: false });
    const db = new Database(dbPath);
    expect(tableNames(db)).toEqual(["schema_meta"]);
    expect(readSchemaMeta(db, "last_app_version")).toBe("1.2.3");
    db.close();
  });

  // The limit is 20, which is itself allowed. Text without a number parses to NaN, and NaN > 20 is
  // false, so it doesn't lock; " 21 and more" parses to 21 and does. These cases have to move
  // along when the supported version is raised.
  it.each([
    ["20", false],
    ["3", false],
    ["no number", false],
    [" 21 and more", true],
  ])("judges a database stamped %j", (db_version, locked) => {
    const dbPath = profileWith({ db_version });
    expect(checkLocalProfile(dbPath, "2.0.0").locked).toBe(locked);
  });

  it("keeps a newer build's profile closed and untouched", () => {
    const dbPath = profileWith({ db_version: "21", last_app_version: "9.0.0" });
    const status = checkLocalProfile(dbPath, "2.0.0");
    expect(status).toEqual({ locked: true, storedDbVersion: 21, lastAppVersion: "9.0.0" });
    // The very same object, not just an equal one.
    expect(getProfileStatus()).toBe(status);

    const message =
      "This profile was written by Corvane Studio 9.0.0 (database version 21); this build supports up to 20.";
    expect(() => getLocalProjectRepository()).toThrow(new ProfileTooNewError(21, "9.0.0"));
    // Opening the store directly is refused too, without going through the shared repository.
    expect(() => openStore(dbPath)).toThrow(message);
    const db = new Database(dbPath);
    // No project tables were added, and below the stamp is still 9.0.0 rather than 2.0.0.
    expect(tableNames(db)).toEqual(["schema_meta"]);
    expect(readSchemaMeta(db, "last_app_version")).toBe("9.0.0");
    db.close();
    expect(new ProfileTooNewError(21, null).message).toContain("Corvane Studio a newer build (");
  });
});

describe("the repository", () => {
  it("opens on first use, leaves no write-ahead log behind and opens again", async () => {
    const dbPath = profileWith({});
    const repository = getLocalProjectRepository();
    expect(getLocalProjectRepository()).toBe(repository);
    expect(repository.getProjectsBaseDir()).toBe(join(dbPath, "..", "projects"));
    expect(await repository.getProjectState("unknown")).toBeNull();
    closeLocalProjectRepository();
    // Closing again when nothing is open must do no harm.
    closeLocalProjectRepository();
    const log = `${dbPath}-wal`;
    // The log may be gone or empty; both count as 0 bytes.
    expect(existsSync(log) ? statSync(log).size : 0).toBe(0);
    expect(getLocalProjectRepository()).not.toBe(repository);
  });
});
