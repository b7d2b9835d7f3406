import { join } from "node:path";
import { assertProfileUnlocked, getUserDataDirectory, LOCAL_PROJECT_DB_FILE } from "../localProject/index.ts";
import { userPresetBlobRoot } from "./sampleBlobs.ts";
import { UserPresetRepository } from "./userPresetRepository.ts";

let repository: UserPresetRepository | null = null;

/** The one preset library, opened when it is first needed. Fails while a newer build's profile is locked. */
export function getUserPresetRepository(): UserPresetRepository {
  if (!repository) {
    assertProfileUnlocked();
    const directory = getUserDataDirectory();
    repository = new UserPresetRepository(join(directory, LOCAL_PROJECT_DB_FILE), userPresetBlobRoot(directory));
  }
  return repository;
}

/** It may be closed at several stages of the way out; a later use would open it again. */
export function closeUserPresetRepository(): void {
  const open = repository;
  repository = null;
  open?.close();
}
