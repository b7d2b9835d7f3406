let directory: string | undefined;

/** Start-up says it once, before anything opens the database or the preset library. */
export function setUserDataDirectory(path: string): void {
  directory = path;
}

/** Holds the database, the project folders and the preset library's samples. */
export function getUserDataDirectory(): string {
  if (directory === undefined) throw new Error("The user-data directory has not been set");
  return directory;
}
