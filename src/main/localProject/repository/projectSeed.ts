/*
 * Gives a project its first state, or a new start, from a whole snapshot. The three entry points
 * differ in what they do with an existing state: replace it, leave it and say so, or return it.
 * All of them write through `seedProjectState`, which stores the state and brings the asset
 * records in line with it.
 */
import type { ProjectState } from "@corvane/agent";
import {
  type ConfirmedRevision,
  confirmedRevision,
  type EngineProjectSnapshot,
  INITIAL_WORKING_GENERATION,
  ZERO_CONFIRMED_REVISION,
} from "@corvane/project-ops";
import { reconcileSnapshotAssets } from "./assets/reconcileSnapshotAssets.ts";
import { readProjectState, upsertProjectState } from "./projectStateRows.ts";
import { pinSnapshotRevision } from "./replay.ts";
import { inTransaction, statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

/** Starts a project from a whole snapshot, also where it has a state already. Its log stays as it is. */
export function seedProjectState(
  store: LocalProjectStore,
  snapshot: EngineProjectSnapshot,
  revision: ConfirmedRevision = confirmedRevision(snapshot.revision),
  updatedAt: number = Date.now(),
): ProjectState {
  // One transaction, so that no state remains without its asset records if reconciling fails.
  return inTransaction(store, () => {
    const state = upsertProjectState(store, buildSeedProjectStateRecord(snapshot, revision, updatedAt));
    reconcileSnapshotAssets(store, state.confirmedSnapshot, updatedAt);
    return state;
  });
}

/** Answers whether there was none. */
export function seedProjectStateIfAbsent(
  store: LocalProjectStore,
  snapshot: EngineProjectSnapshot,
  revision?: ConfirmedRevision,
  updatedAt?: number,
): boolean {
  // Looking and writing belong together, or another writer could seed in between. An omitted
  // revision or time gets the default of `seedProjectState`.
  return inTransaction(store, () => {
    // Asks only for the row, without decoding it: even a state that couldn't be read counts as
    // existing and isn't replaced.
    const existing = statement(store, "SELECT 1 FROM project_state WHERE project_id = ?").get(snapshot.projectId);
    if (existing) return false;
    seedProjectState(store, snapshot, revision, updatedAt);
    return true;
  });
}

/**
 * Reading an unknown project this way stores an empty, nameless one at revision 0.
 */
export function getOrInitializeProjectState(store: LocalProjectStore, projectId: string): ProjectState {
  const project = { id: projectId, name: "", revision: 0 };
  return (
    readProjectState(store, projectId) ??
    seedProjectState(store, { projectId, revision: 0, project, tracks: [], clips: [] }, ZERO_CONFIRMED_REVISION)
  );
}

export function buildSeedProjectStateRecord(
  snapshot: EngineProjectSnapshot,
  revision: ConfirmedRevision,
  updatedAt: number,
): ProjectState {
  // The given revision wins over the snapshot's own: a snapshot at 5 that is seeded with 7 says 7
  // in both copies, which are one and the same object here.
  const confirmedSnapshot = pinSnapshotRevision(snapshot, revision);
  return {
    projectId: snapshot.projectId,
    confirmedRevision: revision,
    confirmedSnapshot,
    workingSnapshot: confirmedSnapshot,
    workingGeneration: INITIAL_WORKING_GENERATION,
    updatedAt,
  };
}
