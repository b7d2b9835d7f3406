import type Database from "better-sqlite3";

/** Where the user's presets are. */
export interface PresetLibrary {
  /** A connection of its own to the file that the projects are in too. */
  readonly db: Database.Database;
  /** The folder of the samples that presets play. */
  readonly blobRoot: string;
  readonly projectsBaseDir: string;
}

/** As the library's tables keep times. */
export function nowIso(now: Date = new Date()): string {
  return now.toISOString();
}
