import type { DroppedOperation, LocalProjectOperation, ReturnedTrack } from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  type ProjectMutationResult,
  type ProjectOperation,
  type RebaseOutcome,
  rebasePendingEntries,
  TARGET_KIND_ORDER,
  targetsOf,
  valuesEqual,
} from "@corvane/project-ops";
import { addOperationAssetDependencies } from "../assets/operationAssetDependencies.ts";
import { extractAssetIdsFromOps } from "../assets/referencedAssets.ts";
import { type GuardPolicy, readEntryGuardPolicy } from "../edits/guardPolicy.ts";
import { loadPendingOperations } from "../operationLog.ts";
import { readProjectState } from "../projectStateRows.ts";
import { applyOpsToSnapshot } from "../replay.ts";
import { readReplayBasis } from "../replayBasis.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { carryNotesOver } from "./carriedNotes.ts";
import { returnTracksFor } from "./returnedTracks.ts";
import { unsettledOps } from "./unsettledOps.ts";

export interface RebasedPendingOperations extends Pick<RebaseOutcome<LocalProjectOperation>, "conflict" | "halt"> {
  readonly dropped: readonly DroppedOperation[];
  readonly returnedTracks: readonly ReturnedTrack[];
}

export interface PendingRebaseOptions {
  /** See `RebaseOptions`. */
  readonly previousConfirmed?: EngineProjectSnapshot;
  readonly allowDrops?: boolean;
  /** The project as the user saw it until now, for what others have deleted and a waiting entry can't do without. */
  readonly former?: EngineProjectSnapshot;
}

/**
 * Carries the pending entries over to a new confirmed snapshot, within the caller's transaction. What it came to before
 * an entry that stopped it is written too.
 */
export function rebasePendingOperations(
  store: LocalProjectStore,
  projectId: string,
  confirmed: EngineProjectSnapshot,
  { previousConfirmed, allowDrops = true, former }: PendingRebaseOptions = {},
): RebasedPendingOperations {
  const standsForItself = readReplayBasis(store, projectId) === "stored_snapshot";
  const pending = loadPendingOperations(store, projectId);
  const carried = new Map<string, CarriedEntry>();
  const { rewritten, dropped, ...stopped } = rebasePendingEntries(confirmed, pending, {
    policyOf: readEntryGuardPolicy,
    apply(snapshot, entry, policy) {
      const { applied, tracks } = applyCarriedOver(snapshot, entry, { former, policy });
      carried.set(entry.id, { ops: applied.appliedOps, tracks });
      return applied;
    },
    canDrop: () => allowDrops,
    conflictedOps: unsettledOps(store, projectId, ["conflict"]),
    storedWorking: standsForItself ? readProjectState(store, projectId)?.workingSnapshot : undefined,
    previousConfirmed,
  });
  const goingOn = new Set(rewritten.map(({ entry }) => entry));
  const gone = new Set(dropped.map(({ entry }) => entry)).difference(goingOn);
  for (const { id } of gone) giveUpEntry(store, id);

  const stoppedAt = (stopped.conflict ?? stopped.halt)?.entry;
  const returnedTracks: ReturnedTrack[] = [];
  for (const entry of pending) {
    if (entry === stoppedAt) break;
    const { ops, tracks } = carried.get(entry.id) ?? { ops: entry.ops, tracks: [] };
    if (gone.has(entry) || valuesEqual(ops, entry.ops)) continue;
    statement(store, "UPDATE project_operation_log SET ops_json = ? WHERE id = ?").run(JSON.stringify(ops), entry.id);
    if (tracks.length === 0) continue;
    returnedTracks.push(...tracks);
    addOperationAssetDependencies(store, entry.id, projectId, extractAssetIdsFromOps(ops), Date.now());
  }
  return {
    dropped: dropped.map(({ entry, entityKinds }) => ({ clientOpId: entry.clientOpId ?? entry.id, entityKinds })),
    returnedTracks,
    ...stopped,
  };
}

interface CarriedEntry {
  /** As they were applied at last. */
  readonly ops: readonly ProjectOperation[];
  readonly tracks: readonly ReturnedTrack[];
}

interface CarryOptions {
  readonly former: EngineProjectSnapshot | undefined;
  readonly policy: GuardPolicy;
}

/** Applies a waiting entry to a project that others have changed since it was made. */
export function applyCarriedOver(
  live: EngineProjectSnapshot,
  entry: LocalProjectOperation,
  { former, policy }: CarryOptions,
): { readonly applied: ProjectMutationResult; readonly tracks: readonly ReturnedTrack[] } {
  const returned = returnTracksFor(entry.ops, live, former);
  // An entry that insists on its versions loses no part without the user being asked.
  const { ops, tracks } = policy === "strict" && returned.lostCount > 0 ? { ops: entry.ops, tracks: [] } : returned;
  const carriedOps = carryNotesOver(live, { ...entry, ops });
  const guardPolicy = policy === "latest" ? policy : undefined;
  return { applied: applyOpsToSnapshot(live, carriedOps, entry.operationTime, guardPolicy), tracks };
}

/** What the user is told of an entry that can't be applied. */
export function droppedOperation({ id, clientOpId = id, ops }: LocalProjectOperation): DroppedOperation {
  const kinds = new Set(ops.flatMap(targetsOf).map(({ kind }) => kind));
  return { clientOpId, entityKinds: TARGET_KIND_ORDER.filter((kind) => kinds.has(kind)) };
}

/** The entry is never sent, and no replay has it any more. */
export function giveUpEntry(store: LocalProjectStore, operationId: string): void {
  statement(store, "UPDATE project_operation_log SET status = 'tombstoned' WHERE id = ?").run(operationId);
  statement(store, "DELETE FROM sync_outbox WHERE operation_id = ?").run(operationId);
}
