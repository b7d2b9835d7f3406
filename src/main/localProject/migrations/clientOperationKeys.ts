import { isRecord } from "@corvane/sound-catalog";
import { COALESCED_CLIENT_OP_IDS_METADATA_KEY } from "../repository/edits/coalescedMutation.ts";
import { insertClientOperationKey } from "../repository/operationLog.ts";
import { inTransaction, statement } from "../repository/statement.ts";
import type { LocalProjectStore } from "../repository/store.ts";

interface LogEntry {
  readonly id: string;
  readonly project_id: string;
  readonly client_op_id: string | null;
  /** Only when it names ids that were merged into the entry: with its receipt, it may be large. */
  readonly metadata_json: string | null;
  readonly created_at: number;
}

/**
 * Makes every client operation id lead to the entry that answers for it. The log is never shortened, and reading all of
 * it takes seconds after a year of work; so, unless an older program may have written some of the keys, only entries that
 * no key leads to are looked at.
 */
export function backfillClientOperationKeys(store: LocalProjectStore, { all = true } = {}): void {
  const keyless = `WHERE id IN (
    SELECT id FROM project_operation_log AS log
    WHERE NOT EXISTS (SELECT 1 FROM client_operation_keys WHERE operation_id = log.id)
  )`;
  const entries = statement<{ id: string }>(
    store,
    `SELECT id FROM project_operation_log ${all ? "" : keyless} ORDER BY project_id, local_sequence, id`,
  );
  const query = statement<LogEntry>(
    store,
    `SELECT id, project_id, client_op_id, created_at, iif(instr(metadata_json, ?), metadata_json, NULL) AS metadata_json
     FROM project_operation_log WHERE id = ?`,
  );
  inTransaction(store, () => {
    for (const { id } of entries.all()) {
      const entry = query.get(COALESCED_CLIENT_OP_IDS_METADATA_KEY, id)!;
      for (const clientOpId of clientOpIdsOf(entry)) ensureKey(store, entry, clientOpId);
    }
  });
}

function clientOpIdsOf({ client_op_id: own, metadata_json: json }: LogEntry): string[] {
  const merged = json === null ? [] : mergedClientOpIds(json);
  return own ? [own, ...merged] : merged;
}

function mergedClientOpIds(json: string): string[] {
  try {
    const metadata: unknown = JSON.parse(json);
    const ids = isRecord(metadata) ? metadata[COALESCED_CLIENT_OP_IDS_METADATA_KEY] : undefined;
    return Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : [];
  } catch {
    return [];
  }
}

function ensureKey(store: LocalProjectStore, entry: LogEntry, clientOpId: string): void {
  const { id, project_id: projectId } = entry;
  const query = statement<{ operation_id: string }>(
    store,
    "SELECT operation_id FROM client_operation_keys WHERE project_id = ? AND client_op_id = ?",
  );
  const existing = query.get(projectId, clientOpId)?.operation_id;
  if (existing === id) return;
  if (existing !== undefined) {
    throw new Error(
      `Client operation key invariant violation during schema-v11 backfill: project "${projectId}", ` +
        `clientOpId "${clientOpId}" maps to operations "${existing}" and "${id}"`,
    );
  }
  insertClientOperationKey(store, projectId, clientOpId, id, entry.created_at);
}
