import type { LocalProjectOperation } from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  findClip,
  guardOf,
  operationRefusal,
  type ProjectOperation,
  rescaleAudioWindowForTempo,
  withLatestGuard,
} from "@corvane/project-ops";
import { applyOpsToSnapshot, pinSnapshotRevision, ReplayGeneratedIdError } from "../repository/replay.ts";
import type { AssetDurations } from "./assetDurations.ts";
import { audioWindow, withinBeats } from "./legacyAudioClips.ts";
import { convertLegacyAudioOperation } from "./legacyAudioOperations.ts";

const DEFAULT_TEMPO = 120;

interface MigratedAudioEntries {
  readonly entries: readonly LocalProjectOperation[];
  /** The snapshot with the entries on top; null when not all of them apply. */
  readonly result: EngineProjectSnapshot | null;
}

/**
 * Entries of the log in the present form. One that doesn't apply stays as it is; with one that lacks ids, so do all after
 * it, since they may refer to what it makes.
 */
export function migrateAudioEntries(
  confirmed: EngineProjectSnapshot,
  given: readonly LocalProjectOperation[],
  durations: AssetDurations,
): MigratedAudioEntries {
  const entries = [...given];
  let snapshot = confirmed;
  let applyAll = true;
  for (const [index, entry] of given.entries()) {
    try {
      const migrated = migratePendingAudioOperations(snapshot, entry.ops, entry.operationTime, durations);
      entries[index] = { ...entry, ops: migrated.operations };
      snapshot = migrated.snapshot;
    } catch (error) {
      if (error instanceof ReplayGeneratedIdError) return { entries, result: null };
      if (!operationRefusal(error)) throw error;
      applyAll = false;
    }
  }
  return { entries, result: applyAll ? snapshot : null };
}

interface MigratedAudioOperations {
  readonly operations: readonly ProjectOperation[];
  /** After the operations. */
  readonly snapshot: EngineProjectSnapshot;
}

/** The operations of one entry in the present form, for the snapshot that they are to be applied to. Fails if they can't. */
export function migratePendingAudioOperations(
  snapshot: EngineProjectSnapshot,
  given: readonly ProjectOperation[],
  operationTime: number,
  durations: AssetDurations,
): MigratedAudioOperations {
  const operations: ProjectOperation[] = [];
  let staged = snapshot;
  const apply = (operation: ProjectOperation) => {
    staged = applyOpsToSnapshot(staged, [operation], operationTime).snapshot;
    operations.push(operation);
  };
  for (const legacy of given) {
    const before = staged;
    apply(convertLegacyAudioOperation(before, rebasePendingClipExpectedVersion(before, legacy), durations));
    for (const correction of keepBeats(before, legacy, staged)) apply(correction);
  }
  return { operations, snapshot: pinSnapshotRevision(staged, snapshot.revision + 1) };
}

/** The operations that are added below raise the versions that later ones expect. */
export function rebasePendingClipExpectedVersion(
  snapshot: EngineProjectSnapshot,
  operation: ProjectOperation,
): ProjectOperation {
  return guardOf(operation)?.kind === "clip" ? withLatestGuard(snapshot, operation) : operation;
}

/** A change of tempo used to leave audio clips their beats; now it leaves them their seconds. */
function keepBeats(
  before: EngineProjectSnapshot,
  operation: ProjectOperation,
  after: EngineProjectSnapshot,
): ProjectOperation[] {
  if (operation.type !== "project.update" || operation.updates.tempo === undefined) return [];
  const oldTempo = before.project.tempo ?? DEFAULT_TEMPO;
  const newTempo = operation.updates.tempo ?? DEFAULT_TEMPO;
  if (newTempo === oldTempo) return [];
  // From the left, since at a higher tempo every clip reaches into the next one until it is corrected.
  const clips = before.clips.toSorted((a, b) => a.startBeat - b.startBeat);
  return clips.flatMap(({ id: clipId, asset, audioState, lengthBeats }) => {
    const clip = findClip(after, clipId);
    if (!clip || !asset || !audioState) return [];
    const state = withinBeats(rescaleAudioWindowForTempo(audioState, asset, oldTempo, newTempo), lengthBeats, newTempo);
    return [{ type: "clip.update", clipId, patch: { expectedVersion: clip.version, ...audioWindow(state, newTempo) } }];
  });
}
