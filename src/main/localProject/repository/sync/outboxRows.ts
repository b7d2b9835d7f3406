import type { OutboxJoinRow, OutboxState } from "@corvane/agent";
import { type ProjectOperation, withFittingFades } from "@corvane/project-ops";
import { LOCAL_MUTATION_RECEIPT_METADATA_KEY } from "../../mutationReceipt.ts";
import { type OperationRow, rowToOperation } from "../records/operation.ts";
import { type OutboxRow, rowToOutboxEntry } from "../records/outboxEntry.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { FOUND_CLIPS_METADATA_KEY } from "./carriedNotes.ts";
import { CARRIED_RECEIPT_METADATA_KEY } from "./carriedReceipts.ts";

/** What of a project waits for the hosted service, in the order of the log. */
export function listOutboxEntries(
  store: LocalProjectStore,
  projectId: string,
  states?: readonly OutboxState[],
): OutboxJoinRow[] {
  return loadOutboxJoinRows(store, { projectId, states });
}

interface OutboxFilter {
  readonly projectId?: string;
  /** The log entry's own. */
  readonly clientOpId?: string;
  /** None are all. */
  readonly states?: readonly OutboxState[];
}

export function loadOutboxJoinRows(
  store: LocalProjectStore,
  { projectId, clientOpId, states = [] }: OutboxFilter,
): OutboxJoinRow[] {
  const query = statement<JoinedRow>(
    store,
    `${SELECT_JOINED}
     WHERE (@projectId IS NULL OR outbox.project_id = @projectId)
       AND (@clientOpId IS NULL OR log.client_op_id = @clientOpId)
       AND (@states = '[]' OR outbox.state IN (SELECT value FROM json_each(@states)))
     ORDER BY log.local_sequence, outbox.created_at`,
  );
  const filter = { projectId: projectId ?? null, clientOpId: clientOpId ?? null, states: JSON.stringify(states) };
  return query.all(filter).map(rowToOutboxJoinRow);
}

/** Also by the id of a request that was merged into the entry, and whatever the project. */
export function findOutboxByClientOpId(store: LocalProjectStore, clientOpId: string): OutboxJoinRow | null {
  const query = statement<JoinedRow>(
    store,
    `${SELECT_JOINED}
     WHERE EXISTS (
       SELECT 1 FROM client_operation_keys AS key
       WHERE key.project_id = outbox.project_id AND key.client_op_id = ? AND key.operation_id = outbox.operation_id
     )`,
  );
  const row = query.get(clientOpId);
  return row ? rowToOutboxJoinRow(row) : null;
}

export { findOutboxByClientOpId as getOutboxEntry };

/** Both tables have the columns `project_id`, which are equal, and `created_at`, of which the log's comes last. */
export type JoinedRow = OutboxRow & OperationRow & { readonly queued_at: number };

/**
 * The few rows that wait are gone through, never the whole log. Sending needs neither the receipts nor the clips that the entry
 * found, which are by far the larger part of an entry, and the page asks for all entries again and again.
 */
export const SELECT_JOINED = `
  SELECT outbox.*, log.*, outbox.created_at AS queued_at,
    json_remove(
      log.metadata_json,
      '$.${LOCAL_MUTATION_RECEIPT_METADATA_KEY}', '$.${CARRIED_RECEIPT_METADATA_KEY}', '$.${FOUND_CLIPS_METADATA_KEY}'
    ) AS metadata_json
  FROM sync_outbox AS outbox CROSS JOIN project_operation_log AS log ON log.id = outbox.operation_id`;

export function rowToOutboxJoinRow(row: JoinedRow): OutboxJoinRow {
  const operation = rowToOperation(row);
  return {
    outbox: rowToOutboxEntry({ ...row, created_at: row.queued_at }, operation.clientOpId ?? ""),
    operation: { ...operation, ops: operation.ops.map(withPossibleFades) },
  };
}

/**
 * Here, a sound that has become shorter than its fade gets a shorter one by itself. The service refuses what says otherwise, and
 * whatever waits behind it would wait for good.
 */
function withPossibleFades(op: ProjectOperation): ProjectOperation {
  if (op.type === "clip.create" && op.clip.audioState) {
    return { ...op, clip: { ...op.clip, audioState: withFittingFades(op.clip.audioState) } };
  }
  if (op.type === "clip.update" && op.patch.audioState) {
    return { ...op, patch: { ...op.patch, audioState: withFittingFades(op.patch.audioState) } };
  }
  return op;
}
