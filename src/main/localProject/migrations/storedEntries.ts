import type { LocalProjectOperation, OperationMetadata } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { LOCAL_MUTATION_RECEIPT_METADATA_KEY } from "../mutationReceipt.ts";
import { type OperationRow, rowToOperation } from "../repository/records/operation.ts";
import { statement } from "../repository/statement.ts";
import type { LocalProjectStore } from "../repository/store.ts";

// What the migrations do to the entries of the operation log.

/** What the hosted service doesn't have, in the order of the log. */
export function loadUnsettledOperations(store: LocalProjectStore, projectId: string): LocalProjectOperation[] {
  const query = statement<OperationRow>(
    store,
    `SELECT * FROM project_operation_log WHERE project_id = ? AND status IN ('pending', 'conflict')
     ORDER BY local_sequence`,
  );
  return query.all(projectId).map(rowToOperation);
}

export function storeOperations(
  store: LocalProjectStore,
  entry: LocalProjectOperation,
  ops: readonly ProjectOperation[],
): void {
  const json = JSON.stringify(ops);
  if (json === JSON.stringify(entry.ops)) return;
  statement(store, "UPDATE project_operation_log SET ops_json = ? WHERE id = ?").run(json, entry.id);
}

/**
 * Rewrites the metadata of a project's entries that hold a receipt, one after the other, since all receipts together may
 * not fit into memory. `rewrite` answers what it was given, or null, for what can stay. Answers how many it changed.
 */
export function rewriteReceiptMetadata(
  store: LocalProjectStore,
  projectId: string,
  rewrite: (metadata: OperationMetadata) => OperationMetadata | null,
): number {
  const entries = statement<{ id: string }>(
    store,
    `SELECT id FROM project_operation_log WHERE project_id = ? AND instr(metadata_json, ?) ORDER BY local_sequence`,
  ).all(projectId, LOCAL_MUTATION_RECEIPT_METADATA_KEY);
  return entries.filter(({ id }) => {
    const metadata = readMetadata(store, id);
    const rewritten = rewrite(metadata);
    if (!rewritten || rewritten === metadata) return false;
    statement(store, "UPDATE project_operation_log SET metadata_json = ? WHERE id = ?").run(
      JSON.stringify(rewritten),
      id,
    );
    return true;
  }).length;
}

function readMetadata(store: LocalProjectStore, id: string): OperationMetadata {
  const query = statement<{ metadata_json: string }>(
    store,
    "SELECT metadata_json FROM project_operation_log WHERE id = ?",
  );
  const metadata = parse(query.get(id)!.metadata_json);
  if (!isRecord(metadata)) throw new Error(`Invalid local mutation receipt metadata for operation "${id}"`);
  return metadata;
}

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
