import type { ProjectOperation } from "@corvane/project-ops";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { FOUND_CLIPS_METADATA_KEY, type FoundClips } from "./carriedNotes.ts";

/** The entry is never sent, and no replay has it any more. */
export function giveUpEntry(store: LocalProjectStore, operationId: string): void {
  statement(store, "UPDATE project_operation_log SET status = 'tombstoned' WHERE id = ?").run(operationId);
  statement(store, "DELETE FROM sync_outbox WHERE operation_id = ?").run(operationId);
}

export function rewriteEntry(
  store: LocalProjectStore,
  operationId: string,
  ops: readonly ProjectOperation[],
  foundClips?: FoundClips,
): void {
  statement(store, "UPDATE project_operation_log SET ops_json = ? WHERE id = ?").run(JSON.stringify(ops), operationId);
  if (!foundClips) return;
  const keep = `UPDATE project_operation_log SET metadata_json = json_set(metadata_json, '$.${FOUND_CLIPS_METADATA_KEY}', json(?))
     WHERE id = ?`;
  statement(store, keep).run(JSON.stringify(foundClips), operationId);
}
