import type Database from "better-sqlite3";
import { inTransaction, statement } from "../repository/statement.ts";
import type { LocalProjectStore } from "../repository/store.ts";

/** By table, in the order in which they are added. */
const PLAIN_COLUMNS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  project_assets: {
    local_gc_after: "INTEGER",
    remote_gc_after: "INTEGER",
    local_gc_claim_id: "TEXT",
    local_gc_attempt_count: "INTEGER NOT NULL DEFAULT 0",
    local_gc_next_attempt_at: "INTEGER",
    generated_provenance_json: "TEXT",
  },
  local_project_catalog: {
    pending_remote_delete: "INTEGER NOT NULL DEFAULT 0",
    remote_delete_completed_at: "INTEGER",
    archived_from_lifecycle: "TEXT",
  },
};

/** On columns that an older database has only now. */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_project_assets_local_gc
    ON project_assets (project_id, local_gc_after) WHERE local_gc_after IS NOT NULL;
  CREATE INDEX IF NOT EXISTS idx_local_project_catalog_pending_remote_delete
    ON local_project_catalog (pending_remote_delete, remote_delete_completed_at) WHERE pending_remote_delete = 1;
  DROP INDEX IF EXISTS idx_project_operation_log_project_status;
`;

/** Gives the tables the columns and indexes that came after them, as far as no stored work has to be looked at. */
export function addLaterColumns(store: LocalProjectStore): void {
  const { db } = store;
  for (const [table, columns] of Object.entries(PLAIN_COLUMNS)) {
    const existing = columnNames(db, table);
    for (const [column, type] of Object.entries(columns)) {
      if (!existing.has(column)) addColumn(db, table, column, type);
    }
  }
  addClaimedAtColumn(store);
  db.exec(INDEXES);
}

/** An entry that was tried before may have arrived at the hosted service: nothing may be merged into it any more. */
function addClaimedAtColumn(store: LocalProjectStore): void {
  if (columnNames(store.db, "sync_outbox").has("claimed_at")) return;
  inTransaction(store, () => {
    addColumn(store.db, "sync_outbox", "claimed_at", "INTEGER");
    store.db.exec("UPDATE sync_outbox SET claimed_at = created_at WHERE state <> 'pending' OR attempt_count > 0");
  });
}

export function addOperationTimeColumn(store: LocalProjectStore): void {
  const { db } = store;
  if (!columnNames(db, "project_operation_log").has("operation_time")) {
    addColumn(db, "project_operation_log", "operation_time", "INTEGER");
  }
  statement(store, "UPDATE project_operation_log SET operation_time = created_at WHERE operation_time IS NULL").run();
}

export function addReplayBasisColumn({ db }: LocalProjectStore): void {
  if (columnNames(db, "project_state").has("replay_basis")) return;
  addColumn(db, "project_state", "replay_basis", "TEXT NOT NULL DEFAULT 'confirmed'");
}

export function columnNames(db: Database.Database, table: string): ReadonlySet<string> {
  const columns = db.pragma(`table_info(${table})`) as { readonly name: string }[];
  return new Set(columns.map(({ name }) => name));
}

function addColumn(db: Database.Database, table: string, column: string, type: string): void {
  db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
}
