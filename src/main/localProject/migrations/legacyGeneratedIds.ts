import type { LocalProjectOperation } from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  locallyCreatedIds,
  type ProjectOperation,
  trackCreateSeedsInitialClip,
  workingContentEquivalent,
} from "@corvane/project-ops";
import { tryReplayPendingOps } from "../repository/replay.ts";
import type { AssetDurations } from "./assetDurations.ts";
import { assignIds, collectReferences, type LegacyIdAssignments, type LegacyIdSlot } from "./legacyIdAssignment.ts";
import { migrateAudioEntries } from "./pendingAudioOperations.ts";

export type LegacyIdRecovery =
  | {
      readonly status: "verified";
      /** With every id that they make. */
      readonly entries: readonly LocalProjectOperation[];
      readonly workingSnapshot: EngineProjectSnapshot;
      readonly recoveredIds: number;
    }
  /** Nothing is missing, and yet the entries don't give what was stored. */
  | { readonly status: "divergent"; readonly reason: string }
  | { readonly status: "ambiguous"; readonly slots: number };

/**
 * Finds the ids that pending creations of tracks lack, in what the user's stored snapshot holds. They count as found when
 * the entries, with them, give that very snapshot. It may take bringing the audio of the entries into the present form:
 * that, too, had to stop at the first that lacked an id.
 */
export function recoverLegacyGeneratedIds(
  confirmed: EngineProjectSnapshot,
  entries: readonly LocalProjectOperation[],
  stored: EngineProjectSnapshot,
  durations: AssetDurations,
): LegacyIdRecovery {
  const operations = entries.flatMap(({ ops }) => ops);
  const slots = findSlots(operations);
  if (slots.length === 0) {
    const { workingSnapshot, failed } = tryReplayPendingOps(confirmed, entries);
    if (failed) return { status: "divergent", reason: failed.message };
    return contentEquivalentForMigration(workingSnapshot, stored)
      ? { status: "verified", entries, workingSnapshot, recoveredIds: 0 }
      : { status: "divergent", reason: "deterministic replay differs from the stored working snapshot" };
  }

  const verify = (candidates: readonly LocalProjectOperation[]) => {
    const { workingSnapshot, failed } = tryReplayPendingOps(confirmed, candidates);
    return !failed && contentEquivalentForMigration(workingSnapshot, stored)
      ? { entries: candidates, workingSnapshot }
      : null;
  };
  const knownIds = explicitlyCreatedIds(confirmed, operations);
  const references = operations.flatMap(collectReferences);
  for (const strategy of ["references-first", "names-first"] as const) {
    const assignments = assignIds(strategy, slots, { knownIds, references, stored });
    if (!assignments) continue;
    const completed = applyAssignments(entries, assignments);
    const verified = verify(completed) ?? verify(migrateAudioEntries(confirmed, completed, durations).entries);
    if (!verified) continue;
    const recoveredIds = slots.reduce((sum, slot) => sum + Number(slot.needsTrackId) + Number(slot.needsClipId), 0);
    return { status: "verified", ...verified, recoveredIds };
  }
  return { status: "ambiguous", slots: slots.length };
}

function findSlots(operations: readonly ProjectOperation[]): LegacyIdSlot[] {
  return operations.flatMap((operation, index) => {
    if (operation.type !== "track.create") return [];
    const { track } = operation;
    const needsTrackId = track.id === undefined;
    const needsClipId = track.initialClipId === undefined && seedsInitialClip(track);
    return needsTrackId || needsClipId ? [{ operation, index, needsTrackId, needsClipId }] : [];
  });
}

export function seedsInitialClip(track: LegacyIdSlot["operation"]["track"]): boolean {
  return track.trackKind !== "audio" && trackCreateSeedsInitialClip(track);
}

/** The ids that are accounted for: a missing one is none of these. */
export function explicitlyCreatedIds(
  { tracks, clips }: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): ReadonlySet<string> {
  return new Set([...tracks, ...clips].map(({ id }) => id)).union(locallyCreatedIds(operations));
}

export function applyAssignments(
  entries: readonly LocalProjectOperation[],
  assignments: LegacyIdAssignments,
): LocalProjectOperation[] {
  return entries.map((entry) => ({
    ...entry,
    ops: entry.ops.map((op) =>
      op.type === "track.create" ? { ...op, track: { ...op.track, ...assignments.get(op) } } : op,
    ),
  }));
}

/** The same but for what every application of operations writes anew. */
export function contentEquivalentForMigration(left: EngineProjectSnapshot, right: EngineProjectSnapshot): boolean {
  const [a, b] = [left, right].map((one) => ({ ...one, project: { ...one.project, updatedAt: null } })) as [
    EngineProjectSnapshot,
    EngineProjectSnapshot,
  ];
  return workingContentEquivalent(a, b);
}
