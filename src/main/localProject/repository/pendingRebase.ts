/*
 * Hands the pending entries, with the new confirmed snapshot, to `rebasePendingEntries` and writes
 * its verdict into the log: changed operations replace the old ones, and entries that are dropped
 * whole are tombstoned and leave the outbox. What stopped the run, a conflict or a halt, is passed
 * on to the caller, who has to deal with it.
 */
import type { DroppedOperation, LocalProjectOperation } from "@corvane/agent";
import { type EngineProjectSnapshot, type RebaseOutcome, rebasePendingEntries } from "@corvane/project-ops";
import { readEntryGuardPolicy } from "./guardPolicy.ts";
import { loadPendingOperations } from "./operationLog.ts";
import { readProjectState } from "./projectStateRows.ts";
import { applyOpsToSnapshot } from "./replay.ts";
import { readReplayBasis } from "./replayBasis.ts";
import { statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";
import { unsettledOps } from "./unsettledOps.ts";

export interface RebasedPendingOperations extends Pick<RebaseOutcome<LocalProjectOperation>, "conflict" | "halt"> {
  readonly dropped: readonly DroppedOperation[];
}

export interface PendingRebaseOptions {
  /** See `RebaseOptions`. */
  readonly previousConfirmed?: EngineProjectSnapshot;
  readonly allowDrops?: boolean;
}

/**
 * Carries the pending entries over to a new confirmed snapshot, within the caller's transaction. What it came to before
 * an entry that stopped it is written too.
 */
export function rebasePendingOperations(
  store: LocalProjectStore,
  projectId: string,
  confirmed: EngineProjectSnapshot,
  { previousConfirmed, allowDrops = true }: PendingRebaseOptions = {},
): RebasedPendingOperations {
  // On this basis the working snapshot can't be had by replaying the log on the confirmed one, so
  // the stored one is handed over as well.
  const standsForItself = readReplayBasis(store, projectId) === "stored_snapshot";
  const { rewritten, dropped, ...stopped } = rebasePendingEntries(confirmed, loadPendingOperations(store, projectId), {
    policyOf: readEntryGuardPolicy,
    // Replays with the time of the entry, not the present one. Any policy but "latest" is left to
    // the default of `applyOpsToSnapshot`.
    apply: (snapshot, { ops, operationTime }, policy) =>
      applyOpsToSnapshot(snapshot, ops, operationTime, policy === "latest" ? policy : undefined),
    canDrop: () => allowDrops,
    conflictedOps: unsettledOps(store, projectId, ["conflict"]),
    storedWorking: standsForItself ? readProjectState(store, projectId)?.workingSnapshot : undefined,
    previousConfirmed,
  });
  for (const { entry, ops } of rewritten) {
    statement(store, "UPDATE project_operation_log SET ops_json = ? WHERE id = ?").run(JSON.stringify(ops), entry.id);
  }
  // An entry can be in both lists: of three operations one is dropped and two go on. It must stay
  // pending and in the outbox. Membership goes by object identity, so both lists have to hold the
  // same entry objects.
  const goingOn = new Set(rewritten.map(({ entry }) => entry));
  for (const { entry } of dropped) {
    if (goingOn.has(entry)) continue;
    // The row stays and keeps its number in the log; without its outbox row it is no longer sent.
    statement(store, "UPDATE project_operation_log SET status = 'tombstoned' WHERE id = ?").run(entry.id);
    statement(store, "DELETE FROM sync_outbox WHERE operation_id = ?").run(entry.id);
  }
  // Entries that lost only a part are reported too.
  return {
    dropped: dropped.map(({ entry, entityKinds }) => ({ clientOpId: entry.clientOpId ?? entry.id, entityKinds })),
    ...stopped,
  };
}
