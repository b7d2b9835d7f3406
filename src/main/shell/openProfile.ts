/*
 * Settles at start whether the project database can be used, and what happens if not. Each attempt
 * runs the checks in `open`, wrapped in a retry for transient SQLite errors; a damaged file goes
 * to `replaceDamaged`, and a yes from there starts the whole attempt again. The caller gets a
 * status, an error, or a promise that never settles because the process is ending.
 */
import { join } from "node:path";
import type { Desktop } from "@corvane/desktop";
import {
  assertNotEmptied,
  assertNotSuspected,
  checkLocalProfile,
  getLocalProjectRepository,
  isDatabaseDamage,
  LOCAL_PROJECT_DB_FILE,
  type ProfileStatus,
  putForeignLogAside,
  retryTransientSqlite,
  sqliteErrorCode,
} from "../localProject/index.ts";
import { replaceDamaged } from "./damagedProfile.ts";

const IN_USE = "Another program reads the file that holds your projects. Close it, then open Corvane Studio again.";

/** Opens the file that holds all projects. If it is damaged, the user may go on with what there is of it. */
export async function openProfile({ app, dialogs }: Pick<Desktop, "app" | "dialogs">): Promise<ProfileStatus> {
  const database = join(app.path("userData"), LOCAL_PROJECT_DB_FILE);
  for (;;) {
    try {
      return await retryTransientSqlite(() => open(database, app.version));
    } catch (error) {
      // A busy file isn't a damaged one, so it leaves here before the user could be asked about
      // replacing it.
      if (sqliteErrorCode(error) === "SQLITE_BUSY") throw new Error(IN_USE, { cause: error });
      if (!isDatabaseDamage(error)) throw error;
      console.error(`[profile] "${database}" is damaged:`, error);
      if (await replaceDamaged(database, dialogs)) continue;
      app.exit(1);
      // Nothing may be written to the file while the studio ends.
      return new Promise(() => {});
    }
  }
}

function open(database: string, version: string): ProfileStatus {
  putForeignLogAside(database);
  assertNotEmptied(database);
  assertNotSuspected(database);
  const status = checkLocalProfile(database, version);
  // A locked profile is a normal result, not an error, and leaves the repository unopened; callers
  // have to look at `locked` themselves.
  if (status.locked) {
    console.warn(
      `[profile] Database version ${status.storedDbVersion} is newer than this build supports; ` +
        `last opened by ${status.lastAppVersion ?? "an unknown build"}. The profile stays closed.`,
    );
  } else getLocalProjectRepository();
  return status;
}
