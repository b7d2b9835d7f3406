import type Database from "better-sqlite3";

/**
 * The ledger of the agent's turns. It is made before the migrations run, when an old database still has old column
 * names: prepare statements on first use, never here.
 */
export class AgentRunRepository {
  readonly db: Database.Database;

  constructor(db: Database.Database) {
    this.db = db;
  }
}
