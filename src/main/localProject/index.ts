export {
  assertNotEmptied,
  copyDatabaseWhenDue,
  copyWhenDue,
  type DatabaseCopy,
  isSoundDatabase,
  keepDatabaseCopies,
  listDatabaseCopies,
  replaceDatabase,
  restoreDatabaseCopy,
} from "./databaseCopies.ts";
export { assertNotSuspected, isDatabaseDamage, isDatabaseGone, onDatabaseDamage } from "./databaseDamage.ts";
export { putForeignLogAside } from "./leftLog.ts";
export { serveLocalProject } from "./localProjectHandlers.ts";
export {
  closeLocalProjectRepository,
  getLocalProjectRepository,
  LOCAL_PROJECT_DB_FILE,
} from "./localProjectRepository.ts";
export { assertProfileUnlocked, checkLocalProfile, getProfileStatus, type ProfileStatus } from "./profileGuard.ts";
export { type ReadableProjects, removeDatabase, saveReadableProjects } from "./readableProjects.ts";
export { registerLocalProjectIpc } from "./registerLocalProjectIpc.ts";
export { holdAssets } from "./repository/assets/assetHolders.ts";
export { foldLocalFirstBacklogs } from "./repository/edits/historyFoldPass.ts";
export { retryTransientSqlite, sqliteErrorCode } from "./sqliteErrors.ts";
export { SqliteLocalProjectRepository } from "./sqliteLocalProjectRepository.ts";
export { getUserDataDirectory, setUserDataDirectory } from "./userDataDirectory.ts";
