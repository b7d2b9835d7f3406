import type { LocalProjectOperation, ProjectState } from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  materializeGeneratedIds,
  nextWorkingGeneration,
  type ProjectMutationResult,
  type ProjectOperation,
  snapshotsEquivalent,
  type WorkingGeneration,
} from "@corvane/project-ops";
import { buildLocalMutationReceipt, type LocalMutationReceipt } from "../../mutationReceipt.ts";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import { localProjectionBase } from "../projectState.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { applyOpsToSnapshot, pinSnapshotRevision } from "../replay.ts";
import type { LocalProjectStore } from "../store.ts";

/** What a mutation's operations are applied to. */
export interface MutationBasis {
  readonly state: ProjectState;
  /** The pending entries that the snapshot holds already, in the order of the log. */
  readonly pending: readonly LocalProjectOperation[];
  readonly snapshot: EngineProjectSnapshot;
}

/** What a mutation makes of a project, before any of it is stored. */
export interface PreparedMutation {
  readonly basis: MutationBasis;
  /** With the guards that held and the ids that were made up: only so does a replay give the same again. */
  readonly appliedOps: readonly ProjectOperation[];
  readonly workingSnapshot: EngineProjectSnapshot;
  /** The same, but without the clips on tracks that the mutation left alone. */
  readonly touched: EngineProjectSnapshot;
  readonly workingGeneration: WorkingGeneration;
  readonly receipt: LocalMutationReceipt;
  /** The one time that is written everywhere. */
  readonly now: number;
}

/** The project as the user sees it. */
export function readMutationBasis(store: LocalProjectStore, projectId: string): MutationBasis {
  const state = requireProjectState(store, projectId);
  const pending = loadPendingOperationsForFold(store, projectId);
  const base = localProjectionBase(store, state, pending);
  // Of two that hold the same, the one that was stored is known to all that compares and writes snapshots.
  return { state, pending, snapshot: snapshotsEquivalent(base, state.workingSnapshot) ? state.workingSnapshot : base };
}

/** Fails with the engine's refusal when the operations don't apply. */
export function prepareMutation(
  basis: MutationBasis,
  { ops, guardPolicy }: { readonly ops: readonly ProjectOperation[]; readonly guardPolicy?: "latest" },
): PreparedMutation {
  const { state, snapshot } = basis;
  const now = Date.now();
  const applied = applyOpsToSnapshot(snapshot, materializeGeneratedIds(ops), now, guardPolicy);
  const workingSnapshot = pinSnapshotRevision(applied.snapshot, state.confirmedRevision);
  const workingGeneration = nextWorkingGeneration(state.workingGeneration);
  const trackIds = touchedTracks(snapshot, { ...applied, snapshot: workingSnapshot });
  const touched = withClipsOn(workingSnapshot, trackIds);
  const receipt = buildLocalMutationReceipt(
    withClipsOn(snapshot, trackIds),
    { ...applied, snapshot: touched },
    { base: state.workingGeneration, resulting: workingGeneration },
  );
  return { basis, appliedOps: applied.appliedOps, workingSnapshot, touched, workingGeneration, receipt, now };
}

/** Clips get into each other's way, or under each other's names, only on one track. Looking at all takes far longer. */
function touchedTracks(before: EngineProjectSnapshot, result: ProjectMutationResult): ReadonlySet<string> {
  const clipIds = new Set([...result.affectedClipIds, ...result.deletedClipIds]);
  const trackIds = new Set([...result.affectedTrackIds, ...result.deletedTrackIds]);
  for (const { clips } of [before, result.snapshot]) {
    for (const { id, trackId } of clips) if (clipIds.has(id)) trackIds.add(trackId);
  }
  return trackIds;
}

function withClipsOn(snapshot: EngineProjectSnapshot, trackIds: ReadonlySet<string>): EngineProjectSnapshot {
  return { ...snapshot, clips: snapshot.clips.filter(({ trackId }) => trackIds.has(trackId)) };
}
