import type { LocalProjectOperation, ProjectState } from "@corvane/agent";
import { type EngineProjectSnapshot, snapshotsEquivalent, usedProjectAssets } from "@corvane/project-ops";
import { addOperationAssetDependencies } from "../assets/operationAssetDependencies.ts";
import { extractAssetIdsFromOps } from "../assets/referencedAssets.ts";
import { activePublicationFence } from "../operationLog.ts";
import { localFirstLifecycleSql } from "../projects/projectLifecycle.ts";
import { pinSnapshotRevision, tryReplayPendingOps } from "../replay.ts";
import { readReplayBasis, setReplayBasis } from "../replayBasis.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

interface FoldInput {
  /** With the caller's own changes. */
  readonly state: ProjectState;
  /** All of the project's pending entries in the order of the log, the caller's own included. */
  readonly pending: readonly LocalProjectOperation[];
  /** True within a mutation, whose entry is the newest. */
  readonly committingNewest: boolean;
  /** The snapshot after the pending entries up to this one, where the caller has it: saves replaying them. */
  readonly known?: { readonly throughLocalSequence: number; readonly snapshot: EngineProjectSnapshot };
  readonly now: number;
}

export interface FoldResult {
  /** How many entries were settled. */
  readonly folded: number;
  /** The new one, when any were. The caller stores it together with its own changes of the project's row. */
  readonly confirmedSnapshot?: EngineProjectSnapshot;
}

export const NOTHING_FOLDED: FoldResult = { folded: 0 };

/**
 * Settles the older pending entries of a project that no service knows, within the caller's transaction. Entries after
 * an active publication's fence stay, and so does the newest.
 */
export function foldLocalFirstHistoryTx(store: LocalProjectStore, input: FoldInput): FoldResult {
  const { state, pending, committingNewest, now } = input;
  if (pending.length < (committingNewest ? 2 : 1)) return NOTHING_FOLDED;
  const target = isFoldEligible(store, state.projectId) ? planFold(store, input) : null;
  if (!target) return NOTHING_FOLDED;
  const folded = pending.filter(({ localSequence }) => localSequence <= target.through);
  return { folded: folded.length, confirmedSnapshot: writeFold(store, state, folded, target, now) };
}

/** What the hosted service is to get, and what is in conflict, stays as it is. */
export function isFoldEligible(store: LocalProjectStore, projectId: string): boolean {
  const query = statement(
    store,
    `SELECT 1 FROM local_project_catalog AS project
     WHERE project_id = ? AND ${localFirstLifecycleSql("lifecycle")} AND ${withoutConflictSql("project.project_id")}`,
  );
  return query.get(projectId) !== undefined;
}

/** A query's condition on the project in the given column. */
export function withoutConflictSql(column: string): string {
  return `NOT EXISTS (SELECT 1 FROM project_operation_log AS log WHERE log.project_id = ${column} AND log.status = 'conflict')
    AND NOT EXISTS (SELECT 1 FROM project_conflicts AS conflict WHERE conflict.project_id = ${column})`;
}

interface FoldTarget {
  /** The last entry to settle. */
  readonly through: number;
  /** The project after it. */
  readonly snapshot: EngineProjectSnapshot;
  /** The working snapshot need not stand for itself any more. */
  readonly convertsBasis: boolean;
}

export function planFold(store: LocalProjectStore, input: FoldInput): FoldTarget | null {
  const { state, pending, known } = input;
  const newest = pending.at(-1)?.localSequence ?? 0;
  const fence = activePublicationFence(store, state.projectId) ?? Number.POSITIVE_INFINITY;
  if (readReplayBasis(store, state.projectId) === "stored_snapshot")
    return planStoredSnapshotFold(input, newest, fence);

  const foldable = pending.filter(({ localSequence }) => localSequence <= Math.min(newest - 1, fence));
  const through = foldable.at(-1)?.localSequence;
  if (through === undefined) return null;
  if (known?.throughLocalSequence === through) return { through, snapshot: known.snapshot, convertsBasis: false };
  const { workingSnapshot, failed } = tryReplayPendingOps(state.confirmedSnapshot, foldable);
  return failed ? null : { through, snapshot: workingSnapshot, convertsBasis: false };
}

/** Nothing can be replayed from the confirmed snapshot here: what is settled has to come from a snapshot at hand. */
function planStoredSnapshotFold(
  { state, pending, committingNewest, known }: FoldInput,
  newest: number,
  fence: number,
): FoldTarget | null {
  if (!known) {
    const isWhole = !committingNewest && newest <= fence;
    return isWhole ? { through: newest, snapshot: state.workingSnapshot, convertsBasis: true } : null;
  }
  const { throughLocalSequence: through, snapshot } = known;
  if (through >= newest || through > fence) return null;
  const later = pending.filter(({ localSequence }) => localSequence > through);
  const { workingSnapshot, failed } = tryReplayPendingOps(snapshot, later);
  const isFaithful = !failed && snapshotsEquivalent(workingSnapshot, state.workingSnapshot);
  return isFaithful ? { through, snapshot, convertsBasis: true } : null;
}

/** Answers the new confirmed snapshot, which is left to the caller to store. */
export function writeFold(
  store: LocalProjectStore,
  { projectId, confirmedRevision, confirmedSnapshot }: ProjectState,
  folded: readonly LocalProjectOperation[],
  { snapshot, convertsBasis }: FoldTarget,
  now: number,
): EngineProjectSnapshot {
  pinHistoryAssets(store, projectId, folded, confirmedSnapshot, snapshot, now);
  for (const { id } of folded) {
    statement(store, "DELETE FROM sync_outbox WHERE operation_id = ?").run(id);
    statement(
      store,
      "UPDATE project_operation_log SET status = 'confirmed', confirmed_at = ? WHERE id = ? AND status = 'pending'",
    ).run(now, id);
  }
  if (convertsBasis) setReplayBasis(store, projectId, "confirmed");
  return pinSnapshotRevision(snapshot, confirmedRevision);
}

/** Undo can bring back what the settled entries removed, so the files that it played have to stay. */
export function pinHistoryAssets(
  store: LocalProjectStore,
  projectId: string,
  folded: readonly LocalProjectOperation[],
  previous: EngineProjectSnapshot,
  next: EngineProjectSnapshot,
  now: number,
): void {
  const newest = folded.at(-1);
  for (const operation of folded) {
    const removed = operation === newest ? assetIdsRemoved(previous, next) : [];
    const assetIds = [...extractAssetIdsFromOps(operation.ops), ...removed];
    addOperationAssetDependencies(store, operation.id, projectId, assetIds, now);
  }
}

function assetIdsRemoved(previous: EngineProjectSnapshot, next: EngineProjectSnapshot): Set<string> {
  // Only what differs is looked at: snapshots share every record that was left alone, mostly in the same place.
  const changed = {
    ...previous,
    tracks: previous.tracks.filter((track, index) => track !== next.tracks[index]),
    clips: previous.clips.filter((clip, index) => clip !== next.clips[index]),
  };
  const removed = new Set(usedProjectAssets(changed).map(({ asset }) => asset.assetId));
  if (removed.size === 0) return removed;
  for (const { asset } of usedProjectAssets(next)) removed.delete(asset.assetId);
  return removed;
}
