import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { beginLog, endLog } from "../leftLog.ts";
import { assertProfileNotNewer, LOCAL_PROJECT_DB_VERSION, writeSchemaMeta } from "../profileGuard.ts";
import { migrateSchema } from "./migrateSchema.ts";
import { CREATE_TABLES } from "./schema.ts";
import { LocalProjectStore } from "./store.ts";

export interface LocalProjectStoreOptions {
  /** Holds a folder for each project; otherwise "projects" beside the database. */
  readonly projectsBaseDir?: string;
}

/** Opens the database, makes the tables that it lacks, and brings those of an older build up to date. */
export function openStore(
  dbPath: string,
  { projectsBaseDir = join(dirname(dbPath), "projects") }: LocalProjectStoreOptions = {},
): LocalProjectStore {
  const db = new Database(dbPath);
  try {
    assertProfileNotNewer(db);
    beginLog(db);
    // An edit that was answered has to outlast a power cut too; in this mode, less would leave that to chance.
    db.pragma("synchronous = FULL");
    db.pragma("foreign_keys = ON");
    db.pragma("busy_timeout = 5000");
    // In KiB, a quarter of the usual. An edit needs few pages, and the system remembers the file anyway.
    db.pragma("cache_size = -4000");
    for (const table of CREATE_TABLES) db.exec(table);
    const store = new LocalProjectStore(db, projectsBaseDir);
    store.v16MigrationReport = migrateSchema(store);
    writeSchemaMeta(db, "db_version", String(LOCAL_PROJECT_DB_VERSION));
    writeSchemaMeta(db, "asset_schema_version", "4");
    return store;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** Leaves nothing in the write-ahead log, so that the database can be copied as one file. */
export function close({ db }: LocalProjectStore): void {
  try {
    endLog(db);
  } finally {
    db.close();
  }
}
