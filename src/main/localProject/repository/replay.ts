import type { LocalProjectOperation } from "@corvane/agent";
import {
  applyProjectOperations,
  type EngineProjectSnapshot,
  type ProjectMutationResult,
  type ProjectOperation,
  snapshotsEquivalent,
  valuesEqual,
} from "@corvane/project-ops";
import { errorMessage } from "@corvane/sound-catalog";
import { placeBeside } from "./besideReplay.ts";

/**
 * Ids that were made up when an operation was first applied are stored with it. One that lacks them would get others at
 * every replay, and nothing that refers to them would find them again.
 */
export class ReplayGeneratedIdError extends Error {
  override readonly name = "ReplayGeneratedIdError";

  constructor() {
    super("Replay reached an operation without materialized ids; replay never generates ids");
  }
}

/** Applies operations as they were applied first: the same times, the same ids. */
export function applyOpsToSnapshot(
  snapshot: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  operationTime: number,
  guardPolicy?: "latest",
): ProjectMutationResult {
  const time = new Date(operationTime).toISOString();
  return applyProjectOperations(snapshot, ops, {
    now: () => time,
    generateId: () => {
      throw new ReplayGeneratedIdError();
    },
    ...(guardPolicy && { guardPolicy }),
  });
}

/** The confirmed snapshot with the pending entries on top. An entry that no longer applies fails. */
export function rebuildWorkingSnapshot(
  confirmedSnapshot: EngineProjectSnapshot,
  entries: readonly LocalProjectOperation[],
): EngineProjectSnapshot {
  const latest = latestReplays.get(confirmedSnapshot);
  const known = latest && beginsWith(entries, latest.entries) ? latest : { entries: [], snapshot: confirmedSnapshot };
  const snapshot = entries.slice(known.entries.length).reduce(applyEntry, known.snapshot);
  const workingSnapshot = pinSnapshotRevision(snapshot, confirmedSnapshot.revision);
  latestReplays.set(confirmedSnapshot, { entries, snapshot: workingSnapshot });
  return workingSnapshot;
}

/**
 * By confirmed snapshot: the next replay mostly goes on where the last one ended. Who works without a connection for a
 * day has thousands of entries, which would all be applied again for each new one.
 */
const latestReplays = new WeakMap<
  EngineProjectSnapshot,
  { readonly entries: readonly LocalProjectOperation[]; readonly snapshot: EngineProjectSnapshot }
>();

/** When all that a later confirmed snapshot has more is the first entry, the replay of the others stands. */
export function carryReplayOver(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  first: LocalProjectOperation,
): void {
  const latest = latestReplays.get(before);
  if (!latest || !beginsWith(latest.entries, [first])) return;
  const { revision } = after;
  if (!snapshotsEquivalent(pinSnapshotRevision(applyEntry(before, first), revision), after)) return;
  const snapshot = pinSnapshotRevision(latest.snapshot, revision);
  latestReplays.set(after, { entries: latest.entries.slice(1), snapshot });
}

/** When others have only worked beside the entries, their replay need not be done again. */
export function moveReplay(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  entries: readonly LocalProjectOperation[],
): void {
  const latest = latestReplays.get(before);
  if (!latest || latest.entries.length !== entries.length || !beginsWith(entries, latest.entries)) return;
  const snapshot = placeBeside(before, after, entries, latest.snapshot);
  if (snapshot) latestReplays.set(after, { entries, snapshot });
}

export function hasReplay(confirmed: EngineProjectSnapshot): boolean {
  return latestReplays.has(confirmed);
}

function beginsWith(entries: readonly LocalProjectOperation[], first: readonly LocalProjectOperation[]): boolean {
  return first.every((known, index) => {
    const entry = entries[index];
    if (known === entry) return true;
    const isSame = known.status === entry?.status && known.operationTime === entry.operationTime;
    return isSame && valuesEqual(known.ops, entry.ops);
  });
}

function applyEntry(
  snapshot: EngineProjectSnapshot,
  { status, ops, operationTime }: LocalProjectOperation,
): EngineProjectSnapshot {
  return status === "pending" ? applyOpsToSnapshot(snapshot, ops, operationTime).snapshot : snapshot;
}

export interface ReplayResult {
  /** Without the entry that failed, and all after it. */
  readonly workingSnapshot: EngineProjectSnapshot;
  readonly failed?: { readonly operation: LocalProjectOperation; readonly message: string };
}

/** The same, up to the first pending entry that no longer applies. */
export function tryReplayPendingOps(
  confirmedSnapshot: EngineProjectSnapshot,
  entries: readonly LocalProjectOperation[],
): ReplayResult {
  const { revision } = confirmedSnapshot;
  let workingSnapshot = pinSnapshotRevision(confirmedSnapshot, revision);
  for (const operation of entries) {
    try {
      workingSnapshot = pinSnapshotRevision(applyEntry(workingSnapshot, operation), revision);
    } catch (error) {
      return { workingSnapshot, failed: { operation, message: errorMessage(error) } };
    }
  }
  return { workingSnapshot };
}

/** The engine counts its batches in the revision, which here only the hosted service may raise. */
export function pinSnapshotRevision(snapshot: EngineProjectSnapshot, revision: number): EngineProjectSnapshot {
  if (snapshot.revision === revision && snapshot.project.revision === revision) return snapshot;
  return { ...snapshot, revision, project: { ...snapshot.project, revision } };
}
