import { type Connected, statement } from "../statement.ts";
import {
  AGENT_REVERT_METADATA_KEY,
  RESTORED_REVERT_METADATA_KEY,
  readAgentRevertMetadata,
  readRestoredRevert,
} from "./agentRevertMetadata.ts";

/**
 * A project's agent changes that were applied and haven't been dropped since, each with its run, its step, its operation
 * and its entry in the operation log. One in a sync conflict counts, too: until that is solved, the song has it.
 */
export const COMMITTED_AGENT_CHANGES = `
  FROM agent_runs AS run
  JOIN agent_run_steps AS step ON step.run_id = run.run_id
  JOIN agent_run_operations AS operation ON operation.operation_id = step.operation_id
  JOIN client_operation_keys AS key
    ON key.project_id = run.project_id AND key.client_op_id = operation.receipt_reference
  JOIN project_operation_log AS log ON log.id = key.operation_id
  WHERE run.project_id = ? AND operation.lifecycle IN ('committed', 'reconciled')
    AND log.status IN ('pending', 'confirmed', 'conflict')`;

/** Of the changes made while the agent answered one of the messages, or wrote it, the newest first. */
export function listCommittedReceiptReferences(
  connected: Connected,
  projectId: string,
  messageIds: readonly string[],
): string[] {
  const query = statement<{ receipt_reference: string }>(
    connected,
    `SELECT DISTINCT operation.receipt_reference, log.local_sequence ${COMMITTED_AGENT_CHANGES}
       AND EXISTS (SELECT 1 FROM json_each(?) WHERE value IN (run.user_message_id, run.assistant_message_id))
     ORDER BY log.local_sequence DESC`,
  );
  return query.all(projectId, JSON.stringify(messageIds)).map((row) => row.receipt_reference);
}

/** What the reverts that still hold have taken back. */
export const listRevertedReceiptReferences = (connected: Connected, projectId: string): Set<string> =>
  new Set(findReverted(connected, projectId).keys());

/** When something was taken back, as places in the operation log. */
export interface TakenBack {
  readonly undoneAt: number;
  /** From where to where it had been gone before, and came back. */
  readonly goneBefore: readonly (readonly [number, number])[];
}

/** Whether it was part of the project when the entry at the given place, behind its own, was made. */
export const wasThereAt = (place: number, { undoneAt, goneBefore }: TakenBack): boolean =>
  place < undoneAt && !goneBefore.some(([from, to]) => from <= place && place < to);

/** The same in the order in which it was taken back. */
export function findReverted(connected: Connected, projectId: string): ReadonlyMap<string, TakenBack> {
  // Each entry's metadata holds its receipt too, which is large: only the few words about the revert leave the database.
  const query = statement<RevertRow>(
    connected,
    `SELECT id, client_op_id, local_sequence,
       CASE WHEN json_valid(metadata_json) THEN json_object(
         '${AGENT_REVERT_METADATA_KEY}', metadata_json -> '$.${AGENT_REVERT_METADATA_KEY}',
         '${RESTORED_REVERT_METADATA_KEY}', metadata_json -> '$.${RESTORED_REVERT_METADATA_KEY}') END AS words_json
     FROM project_operation_log
     WHERE project_id = ? AND status IN ('pending', 'confirmed')
       AND (instr(metadata_json, '"${AGENT_REVERT_METADATA_KEY}"') > 0
         OR instr(metadata_json, '"${RESTORED_REVERT_METADATA_KEY}"') > 0)
     ORDER BY local_sequence`,
  );
  const rows = query.all(projectId);
  const damaged = rows.filter((row) => row.words_json === null).map(({ id }) => id);
  if (damaged.length > 0) {
    console.warn(`[local-project] Skipping ${damaged.length} unreadable revert record(s): ${damaged.join("; ")}`);
  }

  const references = new Map<string, readonly string[]>();
  const holding = new Map<string, number>();
  const gone = new Map<string, (readonly [number, number])[]>();
  for (const { id, client_op_id: key, local_sequence: place, words_json: json } of rows) {
    const metadata = JSON.parse(json ?? "{}");
    const revert = readAgentRevertMetadata(metadata);
    if (revert) references.set(key ?? id, revert.canonicalReceiptReferences);
    if (revert) holding.set(key ?? id, place);
    const restored = readRestoredRevert(metadata);
    const from = restored && holding.get(restored.revert);
    if (restored && from) gone.set(restored.revert, [...(gone.get(restored.revert) ?? []), [from, place]]);
    if (restored) holding.delete(restored.revert);
    if (restored?.direction === "redo") holding.set(restored.revert, place);
  }
  const reverted = new Map<string, TakenBack>();
  for (const [key, undoneAt] of holding) {
    const takenBack = { undoneAt, goneBefore: gone.get(key) ?? [] };
    // Who takes something back once more finds nothing left.
    for (const reference of references.get(key) ?? []) if (!reverted.has(reference)) reverted.set(reference, takenBack);
  }
  return reverted;
}

interface RevertRow {
  readonly id: string;
  readonly client_op_id: string | null;
  readonly local_sequence: number;
  readonly words_json: string | null;
}
