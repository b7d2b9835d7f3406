import { join } from "node:path";
import { assertProfileUnlocked } from "./profileGuard.ts";
import { SqliteLocalProjectRepository } from "./sqliteLocalProjectRepository.ts";
import { getUserDataDirectory } from "./userDataDirectory.ts";

export const LOCAL_PROJECT_DB_FILE = "ravo-local.db";

let repository: SqliteLocalProjectRepository | null = null;

/** The main process's one repository, opened when it is first needed. Fails while a newer build's profile is locked. */
export function getLocalProjectRepository(): SqliteLocalProjectRepository {
  if (!repository) {
    assertProfileUnlocked();
    repository = new SqliteLocalProjectRepository(join(getUserDataDirectory(), LOCAL_PROJECT_DB_FILE));
  }
  return repository;
}

/** It may be closed at several stages of the way out; a later use would open it again. */
export function closeLocalProjectRepository(): void {
  const open = repository;
  repository = null;
  open?.close();
}
