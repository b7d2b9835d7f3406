import type { DroppedOperation, LocalProjectOperation, ReturnedTrack } from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  locallyCreatedIds,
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
import { deletedTrackIds, keepTracksOfOthers } from "./keptTracks.ts";
import { returnTracksFor, withoutStandingTracks } from "./returnedTracks.ts";
import { unsettledOps } from "./unsettledOps.ts";

/** What the user is to be told of a rebase. */
export interface RebaseNews {
  readonly dropped: readonly DroppedOperation[];
  readonly returnedTracks: readonly ReturnedTrack[];
  /** Those that were deleted here, and stay for what others have put on them since. */
  readonly keptTracks: readonly ReturnedTrack[];
}

export interface RebasedPendingOperations
  extends RebaseNews,
    Pick<RebaseOutcome<LocalProjectOperation>, "conflict" | "halt"> {}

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
  const deletedHere = deletedTrackIds(pending.flatMap(({ ops }) => ops));
  const conflictedOps = unsettledOps(store, projectId, ["conflict"]);
  const options = {
    policyOf: readEntryGuardPolicy,
    apply(snapshot: EngineProjectSnapshot, entry: LocalProjectOperation, policy: GuardPolicy) {
      const { applied, ...tracks } = applyCarriedOver(snapshot, entry, { former, policy, deletedHere });
      carried.set(entry.id, { ops: applied.appliedOps, ...tracks });
      return applied;
    },
    conflictedOps,
    storedWorking: standsForItself ? readProjectState(store, projectId)?.workingSnapshot : undefined,
    previousConfirmed,
  };
  let outcome = rebasePendingEntries(confirmed, pending, { ...options, canDrop: () => allowDrops });
  // A recording exists nowhere else: when others have taken its place, the user decides.
  const displaced = new Set([...entriesGone(outcome)].filter(({ ops }) => ops.some(makesClipOn(confirmed))));
  if (displaced.size > 0) {
    outcome = rebasePendingEntries(confirmed, pending, { ...options, canDrop: (entry) => !displaced.has(entry) });
  }
  const { dropped, conflict, halt } = outcome;
  const gone = entriesGone(outcome);
  for (const { id } of gone) giveUpEntry(store, id);

  const stoppedAt = (conflict ?? halt)?.entry;
  // Nobody has deleted a track that the service hasn't got yet.
  const undecided = locallyCreatedIds(conflictedOps);
  const returnedTracks: ReturnedTrack[] = [];
  const keptTracks: ReturnedTrack[] = [];
  for (const entry of pending) {
    if (entry === stoppedAt) break;
    const { ops, returned, kept } = carried.get(entry.id) ?? { ops: entry.ops, returned: [], kept: [] };
    if (gone.has(entry) || valuesEqual(ops, entry.ops)) continue;
    rewriteEntry(store, entry.id, ops);
    keptTracks.push(...kept);
    if (returned.length === 0) continue;
    returnedTracks.push(...returned.filter(({ trackId }) => !undecided.has(trackId)));
    addOperationAssetDependencies(store, entry.id, projectId, extractAssetIdsFromOps(ops), Date.now());
  }
  return {
    dropped: dropped.map(({ entry, entityKinds }) => ({ clientOpId: entry.clientOpId ?? entry.id, entityKinds })),
    returnedTracks,
    keptTracks,
    ...(conflict && { conflict }),
    ...(halt && { halt }),
  };
}

/** The news as outcomes have them: what there is none of is absent. */
export function presentNews({ dropped, returnedTracks, keptTracks }: RebaseNews): {
  readonly droppedOperations?: readonly DroppedOperation[];
  readonly returnedTracks?: readonly ReturnedTrack[];
  readonly keptTracks?: readonly ReturnedTrack[];
} {
  return {
    ...(dropped.length > 0 && { droppedOperations: dropped }),
    ...(returnedTracks.length > 0 && { returnedTracks }),
    ...(keptTracks.length > 0 && { keptTracks }),
  };
}

/** Those of which nothing is left. */
function entriesGone({ rewritten, dropped }: RebaseOutcome<LocalProjectOperation>): ReadonlySet<LocalProjectOperation> {
  const goingOn = new Set(rewritten.map(({ entry }) => entry));
  return new Set(dropped.map(({ entry }) => entry)).difference(goingOn);
}

/** Whether an operation makes a clip that isn't there yet, on a track that is. */
function makesClipOn(snapshot: EngineProjectSnapshot) {
  return (op: ProjectOperation): boolean =>
    op.type === "clip.create" &&
    findTrack(snapshot, op.clip.trackId) !== undefined &&
    findClip(snapshot, op.clip.id) === undefined;
}

interface CarriedTracks {
  readonly returned: readonly ReturnedTrack[];
  readonly kept: readonly ReturnedTrack[];
}

interface CarriedEntry extends CarriedTracks {
  /** As they were applied at last. */
  readonly ops: readonly ProjectOperation[];
}

interface CarryOptions {
  readonly former: EngineProjectSnapshot | undefined;
  readonly policy: GuardPolicy;
  /** The tracks that waiting entries delete. */
  readonly deletedHere: ReadonlySet<string>;
}

/** Applies a waiting entry to a project that others have changed since it was made. */
function applyCarriedOver(
  live: EngineProjectSnapshot,
  entry: LocalProjectOperation,
  { former, policy, deletedHere }: CarryOptions,
): CarriedTracks & { readonly applied: ProjectMutationResult } {
  const standing = withoutStandingTracks(live, entry.ops, entry.metadata, deletedHere);
  const { ops: possible, tracks: kept } = keepTracksOfOthers(live, standing, entry.metadata);
  const back = returnTracksFor(possible, live, former);
  // An entry that insists on its versions loses no part without the user being asked.
  const { ops, tracks: returned } = policy === "strict" && back.lostCount > 0 ? { ops: possible, tracks: [] } : back;
  const carriedOps = carryNotesOver(live, { ...entry, ops });
  const guardPolicy = policy === "latest" ? policy : undefined;
  return { applied: applyOpsToSnapshot(live, carriedOps, entry.operationTime, guardPolicy), returned, kept };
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

export function rewriteEntry(store: LocalProjectStore, operationId: string, ops: readonly ProjectOperation[]): void {
  statement(store, "UPDATE project_operation_log SET ops_json = ? WHERE id = ?").run(JSON.stringify(ops), operationId);
}
