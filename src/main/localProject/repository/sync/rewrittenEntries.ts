import type { ProjectOperation } from "@corvane/project-ops";
import { addOperationAssetDependencies } from "../assets/operationAssetDependencies.ts";
import { extractAssetIdsFromOps } from "../assets/referencedAssets.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { FOUND_CLIPS_METADATA_KEY, type FoundClips } from "./carriedNotes.ts";

/** The entry is never sent, and no replay has it any more. */
export function giveUpEntry(store: LocalProjectStore, operationId: string): void {
  statement(store, "UPDATE project_operation_log SET status = 'tombstoned' WHERE id = ?").run(operationId);
  statement(store, "DELETE FROM sync_outbox WHERE operation_id = ?").run(operationId);
}

/**
 * The entry has come to nothing, and isn't sent. The agent's message goes on listing it, with what took it back. What may be
 * on its way to the service could still come from there.
 */
export function settleUndoneEntry(store: LocalProjectStore, operationId: string): void {
  const unsent = "DELETE FROM sync_outbox WHERE operation_id = ? AND claimed_at IS NULL";
  if (statement(store, unsent).run(operationId).changes > 0) {
    const settle = "UPDATE project_operation_log SET status = 'confirmed', confirmed_at = ? WHERE id = ?";
    statement(store, settle).run(Date.now(), operationId);
  } else giveUpEntry(store, operationId);
}

/** The entry goes on with these operations. It waits for the files that they name: others would look for them in vain. */
export function rewriteEntry(
  store: LocalProjectStore,
  operationId: string,
  ops: readonly ProjectOperation[],
  foundClips?: FoundClips,
): void {
  const entry = statement<{ project_id: string }>(
    store,
    "UPDATE project_operation_log SET ops_json = ? WHERE id = ? RETURNING project_id",
  ).get(JSON.stringify(ops), operationId);
  if (entry) {
    addOperationAssetDependencies(store, operationId, entry.project_id, extractAssetIdsFromOps(ops), Date.now());
  }
  if (!foundClips) return;
  const keep = `UPDATE project_operation_log SET metadata_json = json_set(metadata_json, '$.${FOUND_CLIPS_METADATA_KEY}', json(?))
     WHERE id = ?`;
  statement(store, keep).run(JSON.stringify(foundClips), operationId);
}
