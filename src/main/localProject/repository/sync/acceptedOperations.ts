import type { LocalProjectOperation, OperationSource } from "@corvane/agent";
import { type ConfirmedRevision, createdIds, type ProjectOperation } from "@corvane/project-ops";
import { insertClientOperationKey } from "../operationLog.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

// How the log holds what the hosted service has accepted, within the transaction that takes it in.

export function markOwnOperationConfirmed(
  store: LocalProjectStore,
  operationId: string,
  remoteRevision: ConfirmedRevision,
  source: OperationSource,
  confirmedAt: number,
): void {
  statement(
    store,
    `UPDATE project_operation_log SET status = 'confirmed', remote_revision = ?, source = ?, confirmed_at = ?
     WHERE id = ?`,
  ).run(remoteRevision, source, confirmedAt, operationId);
  statement(store, "DELETE FROM sync_outbox WHERE operation_id = ?").run(operationId);
}

/**
 * Whether the confirmed snapshot has the entry, accepted at the given revision, since a whole snapshot was taken over that
 * had it. Every other revision that came after the entry was made has left one of its own in the log.
 */
export function cameWithSnapshot(
  store: LocalProjectStore,
  { projectId, baseRevision }: LocalProjectOperation,
  revision: ConfirmedRevision,
  confirmed: ConfirmedRevision,
): boolean {
  if (revision <= baseRevision || revision > confirmed) return false;
  const query = statement(store, "SELECT 1 FROM project_operation_log WHERE project_id = ? AND remote_revision = ?");
  return query.get(projectId, revision) === undefined;
}

/** What others have made since the entry was, as far as the log tells. */
export function idsMadeByOthersSince(store: LocalProjectStore, entry: LocalProjectOperation): ReadonlySet<string> {
  return new Set(opsOfOthersSince(store, entry).flat().flatMap(createdIds));
}

/** What others have done since the entry was made, each edit by itself: a whole snapshot leaves nothing of it in the log. */
export function opsOfOthersSince(
  store: LocalProjectStore,
  { projectId, baseRevision }: LocalProjectOperation,
): readonly (readonly ProjectOperation[])[] {
  const query = statement<{ ops_json: string }>(
    store,
    `SELECT ops_json FROM project_operation_log
     WHERE project_id = ? AND remote_revision > ? AND status = 'remote'`,
  );
  return query.all(projectId, baseRevision).map((row) => JSON.parse(row.ops_json));
}

/** The recordings that others have slipped within their clips since the entry was made. */
export function soundsSlippedSince(
  store: LocalProjectStore,
  { projectId, baseRevision }: Pick<LocalProjectOperation, "projectId" | "baseRevision">,
): ReadonlySet<string> {
  const query = statement<{ metadata_json: string }>(
    store,
    `SELECT metadata_json FROM project_operation_log
     WHERE project_id = ? AND remote_revision > ? AND status = 'remote'
       AND instr(metadata_json, '"${SLIPPED_SOUNDS_METADATA_KEY}"') > 0`,
  );
  const rows = query.all(projectId, baseRevision);
  return new Set(rows.flatMap((row) => JSON.parse(row.metadata_json)[SLIPPED_SOUNDS_METADATA_KEY] as string[]));
}

/** Only both sides of an edit tell a slip from a trim. */
export const SLIPPED_SOUNDS_METADATA_KEY = "slippedSounds";

/** What was done here and the service has got since a revision, where that has cut, made or deleted clips. */
export function confirmedClipEditsSince(
  store: LocalProjectStore,
  projectId: string,
  revision: number,
): readonly Pick<LocalProjectOperation, "ops" | "metadata">[] {
  const query = statement<{ ops_json: string; metadata_json: string | null }>(
    store,
    `SELECT ops_json, metadata_json FROM project_operation_log
     WHERE project_id = ? AND remote_revision > ? AND status = 'confirmed'
       AND (instr(ops_json, '"clip.split"') + instr(ops_json, '"clip.create"') + instr(ops_json, '"clip.duplicate"')
         + instr(ops_json, '"clip.delete"')) > 0
     ORDER BY remote_revision`,
  );
  return query
    .all(projectId, revision)
    .map((row) => ({ ops: JSON.parse(row.ops_json), metadata: JSON.parse(row.metadata_json ?? "{}") }));
}

/** Adds an entry to the log that isn't to be sent: the hosted service has it already, or it changes nothing. */
export function insertSettledEntry(store: LocalProjectStore, entry: LocalProjectOperation): void {
  const { id, projectId, clientOpId, createdAt } = entry;
  statement(
    store,
    `INSERT INTO project_operation_log (
       id, project_id, local_sequence, client_op_id, base_revision, remote_revision, source, status, ops_json,
       metadata_json, created_at, operation_time, confirmed_at
     ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    id,
    projectId,
    entry.localSequence,
    clientOpId ?? null,
    entry.baseRevision,
    entry.remoteRevision ?? null,
    entry.source,
    entry.status,
    JSON.stringify(entry.ops),
    entry.metadata ? JSON.stringify(entry.metadata) : null,
    createdAt,
    entry.operationTime,
    createdAt,
  );
  if (clientOpId) insertClientOperationKey(store, projectId, clientOpId, id, createdAt);
}
