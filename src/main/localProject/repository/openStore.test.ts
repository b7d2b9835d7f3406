/*
 * Opens real databases through the test helper and looks at what they hold: the tables, triggers
 * and versions of a new one, whether one with older columns still opens, and what its foreign keys
 * refuse or remove. A test that opens twice uses one directory for both, since the second opening
 * has to meet what the first one left behind.
 */
import type Database from "better-sqlite3";
import { expect, it } from "vitest";
import { readSchemaMeta } from "../profileGuard.ts";
import { openTestStore, temporaryDirectory } from "../testing/openTestStore.ts";
import { close } from "./openStore.ts";

/**
 * Sorted by name, so that two listings compare equal whatever the order of creation; with the SQL
 * text, a changed column shows up as well.
 */
const schemaOf = (db: Database.Database) =>
  db.prepare("SELECT type, name, sql FROM sqlite_schema ORDER BY name").all() as { type: string; name: string }[];

it("creates every table once and stamps the versions", () => {
  const directory = temporaryDirectory();
  const first = openTestStore(directory);
  const schema = schemaOf(first.db);
  // Names beginning with "sqlite_" are reserved for SQLite's own tables and don't count.
  expect(schema.filter(({ type, name }) => type === "table" && !name.startsWith("sqlite_"))).toHaveLength(21);
  expect(schema.filter(({ type }) => type === "trigger")).toHaveLength(2);
  expect(readSchemaMeta(first.db, "db_version")).toBe("20");
  expect(readSchemaMeta(first.db, "asset_schema_version")).toBe("4");
  close(first);
  // The second opening goes through every creating and migrating step again and must leave the
  // schema exactly as it was.
  expect(schemaOf(openTestStore(directory).db)).toEqual(schema);
});

it("opens tables of older programs, which lack the columns that came later", () => {
  const directory = temporaryDirectory();
  const { db } = openTestStore(directory);
  const columns: Record<string, string[]> = {
    project_assets: ["local_gc_after", "remote_gc_after", "local_gc_claim_id", "local_gc_attempt_count"],
    local_project_catalog: ["pending_remote_delete", "remote_delete_completed_at", "archived_from_lifecycle"],
    sync_outbox: ["claimed_at"],
    project_operation_log: ["operation_time"],
    project_state: ["replay_basis"],
  };
  // SQLite refuses to drop a column that an index still uses, so the indexes have to go first.
  db.exec("DROP INDEX IF EXISTS idx_project_assets_local_gc");
  db.exec("DROP INDEX IF EXISTS idx_local_project_catalog_pending_remote_delete");
  for (const [table, names] of Object.entries(columns)) {
    for (const name of names) db.exec(`ALTER TABLE ${table} DROP COLUMN ${name}`);
  }
  // Here the column isn't missing but bears an earlier name.
  db.exec("ALTER TABLE agent_runs RENAME COLUMN starting_working_generation TO starting_project_revision");
  db.close();
  expect(() => openTestStore(directory)).not.toThrow();
});

it("refuses a row whose parent is missing, and removes what hangs on a deleted one", () => {
  const { db } = openTestStore();
  // Prepared once and run twice: it fails while the catalog has no 'project', and succeeds after
  // that row exists.
  const chat = db.prepare("INSERT INTO local_chats VALUES (?, 'project', 'user', NULL, NULL, 1, 1)");
  expect(() => chat.run("chat")).toThrow(/FOREIGN KEY/);
  // The step and the operation name each other, so the step gets its operation_id only after the
  // operation's row is there.
  db.exec(`
    INSERT INTO local_project_catalog (project_id, lifecycle, name, created_at, updated_at)
      VALUES ('project', 'local_only', 'Song', 1, 1);
    INSERT INTO agent_runs VALUES ('run', 'project', 'chat', 'question', NULL, 'running', 1, NULL, 1, 1, NULL);
    INSERT INTO agent_run_steps
      VALUES ('step', 'run', 1, 1, 'pending', 'tool', NULL, 1, NULL, '[]', NULL, NULL, 'pending', 1, 1, NULL);
    INSERT INTO agent_run_operations
      VALUES ('operation', 'run', 'step', 'key', '{}', 'print', NULL, 0, 'not_required', 'prepared', 1, 1, NULL);
    UPDATE agent_run_steps SET operation_id = 'operation';
  `);
  chat.run("chat");
  db.exec(
    "INSERT INTO local_chat_activity (project_id, chat_id) VALUES ('project', 'chat'), ('project', 'cloud chat')",
  );
  // Activity may name a chat that has no row in local_chats, as 'cloud chat' does. Deleting the
  // local chats must take the row of 'chat' and spare that one.
  db.exec("DELETE FROM local_chats");
  expect(db.prepare("SELECT chat_id FROM local_chat_activity").pluck().all()).toEqual(["cloud chat"]);
  db.exec("DELETE FROM local_project_catalog");
  for (const table of ["local_chat_activity", "agent_runs", "agent_run_steps", "agent_run_operations"]) {
    expect(db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get(), table).toBe(0);
  }
});
