/*
 * Replays the unsettled entries, in the order they are loaded, on top of the confirmed snapshot.
 * Each is rebased alone on the result of those before it; one that can't be kept leaves that
 * result as it was and is reported as dropped. Where the replay basis is a stored snapshot,
 * nothing is replayed and the working snapshot is the answer.
 */
import type { DroppedOperation, LocalProjectOperation, ProjectState } from "@corvane/agent";
import { type EngineProjectSnapshot, rebasePendingEntries } from "@corvane/project-ops";
import { readReplayBasis } from "../replayBasis.ts";
import type { LocalProjectStore } from "../store.ts";
import { deletedTrackIds } from "./keptTracks.ts";
import { applyCarriedOver, droppedOperation } from "./pendingRebase.ts";
import { loadUnsettledEntries } from "./unsettledOps.ts";

export interface LocalWorkApplied {
  readonly snapshot: EngineProjectSnapshot;
  readonly dropped: readonly DroppedOperation[];
}

/**
 * What the project would be if all local work could still be kept: once it is in conflict, the working snapshot doesn't hold
 * everything any more. Writes nothing.
 */
export function applyAllLocalWork(store: LocalProjectStore, state: ProjectState): LocalWorkApplied {
  const { projectId, confirmedSnapshot, workingSnapshot } = state;
  if (readReplayBasis(store, projectId) === "stored_snapshot") return { snapshot: workingSnapshot, dropped: [] };
  let snapshot = confirmedSnapshot;
  const dropped: DroppedOperation[] = [];
  const entries = loadUnsettledEntries(store, projectId);
  // Gathered from all entries before the first is tried, so that an early one already knows of
  // tracks that a later one deletes.
  const deletedHere = deletedTrackIds(entries.flatMap(({ ops }) => ops));
  for (const entry of entries) {
    const applied = tryEntry(snapshot, entry, workingSnapshot, deletedHere);
    if (applied) snapshot = applied;
    else dropped.push(droppedOperation(entry));
  }
  return { snapshot, dropped };
}

function tryEntry(
  live: EngineProjectSnapshot,
  entry: LocalProjectOperation,
  former: EngineProjectSnapshot,
  deletedHere: ReadonlySet<string>,
): EngineProjectSnapshot | undefined {
  // `apply` sets this from inside the rebase; until then it is `live`.
  let snapshot = live;
  const { rewritten, dropped, halt } = rebasePendingEntries(live, [entry], {
    policyOf: () => "latest",
    canDrop: () => true,
    apply(before, waiting, policy) {
      const { applied } = applyCarriedOver(before, waiting, { former, policy, deletedHere });
      snapshot = applied.snapshot;
      return applied;
    },
  });
  // When `dropped` and `rewritten` both hold something, the entry still counts as applied. A
  // `halt` discards even a snapshot that `apply` has set.
  const isGone = halt !== undefined || (dropped.length > 0 && rewritten.length === 0);
  return isGone ? undefined : snapshot;
}
