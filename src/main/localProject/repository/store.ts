import { dirname, join } from "node:path";
import type { RecoveryCounts, ResolvedCommandTally } from "@corvane/agent";
import Database from "better-sqlite3";
import { assertProfileNotNewer, LOCAL_PROJECT_DB_VERSION, writeSchemaMeta } from "../profileGuard.ts";
import { AgentRevertRepository } from "./agentRevertRepository.ts";
import { AgentRunRepository } from "./agentRunRepository.ts";
import { HistoryStepCache } from "./historyStepCache.ts";
import { migrateSchema } from "./migrateSchema.ts";
import { ProjectStateCache } from "./projectStateCache.ts";
import { CREATE_TABLES } from "./schema.ts";

export interface LocalProjectStoreOptions {
  /** Holds a folder for each project; otherwise "projects" beside the database. */
  readonly projectsBaseDir?: string;
}

/**
 * The open database with what is remembered only as long as it is open. What can be done with it are functions that
 * take it first.
 */
export class LocalProjectStore {
  readonly db: Database.Database;
  readonly projectsBaseDir: string;
  readonly agentRuns: AgentRunRepository;
  readonly agentReverts: AgentRevertRepository;
  readonly projectStates: ProjectStateCache;
  readonly historySteps = new HistoryStepCache();
  readonly resolvedCommandOutcomes = new Map<string, ResolvedCommandTally>();
  readonly recoveryOutcomes = new Map<string, RecoveryCounts>();
  readonly v16MigrationReport: ReturnType<typeof migrateSchema>;

  constructor(dbPath: string, { projectsBaseDir = join(dirname(dbPath), "projects") }: LocalProjectStoreOptions = {}) {
    this.projectsBaseDir = projectsBaseDir;
    this.db = new Database(dbPath);
    try {
      assertProfileNotNewer(this.db);
      this.db.pragma("journal_mode = WAL");
      // An edit that was answered has to outlast a power cut too; in this mode, less would leave that to chance.
      this.db.pragma("synchronous = FULL");
      this.db.pragma("foreign_keys = ON");
      this.db.pragma("busy_timeout = 5000");
      for (const table of CREATE_TABLES) this.db.exec(table);
      this.projectStates = new ProjectStateCache(this);
      this.agentRuns = new AgentRunRepository(this.db);
      this.agentReverts = new AgentRevertRepository(this.db);
      this.v16MigrationReport = migrateSchema(this);
      writeSchemaMeta(this.db, "db_version", String(LOCAL_PROJECT_DB_VERSION));
      writeSchemaMeta(this.db, "asset_schema_version", "4");
    } catch (error) {
      this.db.close();
      throw error;
    }
  }
}

export function getProjectsBaseDir(store: LocalProjectStore): string {
  return store.projectsBaseDir;
}

/** Leaves nothing in the write-ahead log, so that the database can be copied as one file. */
export function close({ db }: LocalProjectStore): void {
  try {
    db.pragma("wal_checkpoint(TRUNCATE)");
  } finally {
    db.close();
  }
}
