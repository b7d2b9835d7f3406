import type { LocalProjectOperation } from "@corvane/agent";
import { type OperationRow, rowToOperation } from "./records/operation.ts";
import { type Connected, statement } from "./statement.ts";

interface RememberedEntry {
  readonly operation: LocalProjectOperation;
  readonly version: number;
}

/**
 * The entries that wait, read once: who works without a connection for a day has thousands of them, and each edit needs
 * them all. Changes of the log are counted in a temporary table, since the count goes back with a transaction that fails.
 */
export class PendingOperationCache {
  readonly #connection: Connected;
  readonly #projects = new Map<string, ReadonlyMap<string, RememberedEntry>>();
  #writes = 0;

  constructor(connection: Connected) {
    this.#connection = connection;
    connection.db.function("next_operation_write", () => ++this.#writes);
    connection.db.exec(`
      CREATE TEMP TABLE operation_writes (id TEXT PRIMARY KEY, version INTEGER NOT NULL) WITHOUT ROWID;
      CREATE TEMP TRIGGER count_operation_write AFTER UPDATE ON project_operation_log BEGIN
        INSERT OR REPLACE INTO operation_writes VALUES (NEW.id, next_operation_write());
      END;
    `);
  }

  /** In the order of the log, and as they are needed for replaying: the metadata is by far the larger part of a row. */
  load(projectId: string): LocalProjectOperation[] {
    const query = statement<{ id: string; version: number }>(
      this.#connection,
      `SELECT log.id, COALESCE(operation_writes.version, 0) AS version
       FROM project_operation_log AS log LEFT JOIN operation_writes ON operation_writes.id = log.id
       WHERE project_id = ? AND status = 'pending' ORDER BY local_sequence`,
    );
    const known = this.#projects.get(projectId);
    const entries = new Map(
      query.all(projectId).map(({ id, version }) => {
        const remembered = known?.get(id);
        return [id, remembered?.version === version ? remembered : { operation: this.#read(id), version }];
      }),
    );
    this.#projects.set(projectId, entries);
    return Array.from(entries.values(), ({ operation }) => operation);
  }

  #read(id: string): LocalProjectOperation {
    const query = statement<OperationRow>(
      this.#connection,
      `SELECT id, project_id, local_sequence, client_op_id, base_revision, remote_revision, source, status, ops_json,
         NULL AS metadata_json, created_at, operation_time, confirmed_at
       FROM project_operation_log WHERE id = ?`,
    );
    return rowToOperation(query.get(id)!);
  }
}
