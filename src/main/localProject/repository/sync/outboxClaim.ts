import type { OutboxClaim, OutboxJoinRow } from "@corvane/agent";
import { isPausing } from "../../retryPause.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { getCatalogProject } from "../projects/catalogRows.ts";
import { isCloudOutboxDrainable } from "../projects/projectLifecycle.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { giveUpSending } from "./outboxReports.ts";
import { findOutboxByClientOpId, type JoinedRow, rowToOutboxJoinRow, SELECT_JOINED } from "./outboxRows.ts";
import { reasonNotToSend } from "./unsendableEntry.ts";

/**
 * The project's next entry to send, unless one is on its way already. Entries go out in the order of the log: one that
 * waits for its next try or for an upload holds back all later ones. One that waits in vain is given up, and keeps its edit
 * on this device.
 */
export function claimNextOutboxEntry(
  store: LocalProjectStore,
  projectId: string,
  now: number = Date.now(),
): OutboxClaim | null {
  if (!isCloudOutboxDrainable(getCatalogProject(store, projectId)) || isSending(store, projectId)) return null;
  return inTransaction(store, () => {
    const entry = nextEntryToSend(store, projectId, now);
    const { operationId, nextAttemptAt = 0 } = entry?.outbox ?? {};
    if (
      !entry ||
      !operationId ||
      isPausing(nextAttemptAt, now) ||
      !operationDependenciesAreAvailable(store, operationId)
    ) {
      return null;
    }
    const { confirmedRevision } = requireProjectState(store, projectId);
    statement(
      store,
      "UPDATE sync_outbox SET state = 'syncing', claimed_at = COALESCE(claimed_at, ?) WHERE operation_id = ?",
    ).run(now, operationId);
    return { ...entry, outbox: { ...entry.outbox, state: "syncing" }, confirmedRevision };
  });
}

function nextEntryToSend(store: LocalProjectStore, projectId: string, now: number): OutboxJoinRow | null {
  const query = statement<JoinedRow>(
    store,
    `${SELECT_JOINED}
     WHERE outbox.operation_id = (
       SELECT operation_id FROM sync_outbox AS waiting JOIN project_operation_log ON id = operation_id
       WHERE waiting.project_id = ? AND state IN ('pending', 'retrying') AND status = 'pending' AND tombstone_json IS NULL
       ORDER BY local_sequence LIMIT 1
     )`,
  );
  for (;;) {
    const row = query.get(projectId);
    if (!row) return null;
    const entry = rowToOutboxJoinRow(row);
    const reason = reasonNotToSend(store, entry, now);
    if (reason === null) return entry;
    giveUpSending(store, entry.outbox, reason);
  }
}

function isSending(store: LocalProjectStore, projectId: string): boolean {
  const query = statement(store, "SELECT 1 FROM sync_outbox WHERE project_id = ? AND state = 'syncing' LIMIT 1");
  return query.get(projectId) !== undefined;
}

/** Whether the hosted service has all the assets that the entry names. */
export function operationDependenciesAreAvailable(store: LocalProjectStore, operationId: string): boolean {
  const query = statement(
    store,
    `SELECT 1 FROM operation_asset_dependencies JOIN project_assets USING (project_id, asset_id)
     WHERE operation_id = ? AND remote_state <> 'available' LIMIT 1`,
  );
  return query.get(operationId) === undefined;
}

/** Takes a claim back, as when the program never got to send the entry. */
export function releaseSyncingOutboxEntry(store: LocalProjectStore, clientOpId: string): void {
  const entry = findOutboxByClientOpId(store, clientOpId);
  if (entry?.outbox.state !== "syncing") return;
  statement(
    store,
    `UPDATE sync_outbox SET state = CASE WHEN next_attempt_at IS NULL THEN 'pending' ELSE 'retrying' END
     WHERE operation_id = ?`,
  ).run(entry.outbox.operationId);
}

/** Takes back the claims that the program's end had left open, in all projects. Answers how many. */
export function recoverSyncingOutboxToPending(store: LocalProjectStore): number {
  return statement(
    store,
    `UPDATE sync_outbox SET state = CASE WHEN tombstone_json IS NULL THEN 'pending' ELSE 'tombstoned' END
     WHERE state = 'syncing'`,
  ).run().changes;
}
