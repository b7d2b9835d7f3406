import type { LocalProjectOperation, ProjectState } from "@corvane/agent";
import {
  type ConfirmedRevision,
  type EngineProjectSnapshot,
  nextWorkingGeneration,
  snapshotsEquivalent,
  type WorkingGeneration,
  workingContentEquivalent,
} from "@corvane/project-ops";
import { loadPendingOperationsForFold } from "./operationLog.ts";
import { readProjectState, writeWorkingSnapshot } from "./projectStateRows.ts";
import { pinSnapshotRevision, rebuildWorkingSnapshot } from "./replay.ts";
import { standsForItself } from "./replayBasis.ts";
import type { LocalProjectStore } from "./store.ts";

/** The state as the user should see it: a working snapshot that disagrees with the log is repaired. */
export function getProjectState(store: LocalProjectStore, projectId: string): ProjectState | null {
  const state = readProjectState(store, projectId);
  if (!state || standsForItself(store, projectId)) return state;
  const rebuilt = tryRebuild(store, state);
  if (!rebuilt || snapshotsEquivalent(rebuilt, state.workingSnapshot)) return state;
  return repairWorkingProjection(store, state, rebuilt);
}

/** Whatever is wrong with a pending entry, the project must still open. */
function tryRebuild(store: LocalProjectStore, state: ProjectState): EngineProjectSnapshot | null {
  try {
    return rebuildWorkingSnapshot(state.confirmedSnapshot, loadPendingOperationsForFold(store, state.projectId));
  } catch {
    return null;
  }
}

export function repairWorkingProjection(
  store: LocalProjectStore,
  state: ProjectState,
  rebuilt: EngineProjectSnapshot,
): ProjectState {
  return writeWorkingSnapshot(store, state, rebuilt, Date.now());
}

/** What new local work applies to. */
export function localProjectionBase(
  store: LocalProjectStore,
  state: ProjectState,
  pendingOps: readonly LocalProjectOperation[],
): EngineProjectSnapshot {
  return standsForItself(store, state.projectId)
    ? state.workingSnapshot
    : rebuildWorkingSnapshot(state.confirmedSnapshot, pendingOps);
}

/** After a confirmation that leaves the working snapshot standing as it is. */
export function retainWorkingSnapshot(
  state: ProjectState,
  confirmedRevision: ConfirmedRevision,
  confirmedSnapshot: EngineProjectSnapshot,
  updatedAt: number,
): ProjectState {
  const workingSnapshot = pinSnapshotRevision(state.workingSnapshot, confirmedRevision);
  return { ...state, confirmedRevision, confirmedSnapshot, workingSnapshot, updatedAt };
}

/** A replay that leaves the content as it was is no change to anybody. */
export function generationAfterReplay(state: ProjectState, nextWorking: EngineProjectSnapshot): WorkingGeneration {
  return workingContentEquivalent(state.workingSnapshot, nextWorking)
    ? state.workingGeneration
    : nextWorkingGeneration(state.workingGeneration);
}
