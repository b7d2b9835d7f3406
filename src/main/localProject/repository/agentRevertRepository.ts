import type Database from "better-sqlite3";

/** Takes back what the agent did. Like `AgentRunRepository`, it prepares no statement before its first use. */
export class AgentRevertRepository {
  readonly db: Database.Database;

  constructor(db: Database.Database) {
    this.db = db;
  }
}
