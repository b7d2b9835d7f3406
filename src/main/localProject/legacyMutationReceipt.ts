import type { MutationImpact, ReceiptBasis } from "@corvane/agent";
import {
  type AffectedEntityIds,
  buildGuardedProjectInverse,
  buildNormalizedProjectChanges,
  type EngineProjectSnapshot,
  isClockValue,
  validateOps,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { isChangeList, isWholeSnapshot, readGuardedInverse } from "./mutationReceiptForms.ts";

type StoredReceipt = Readonly<Record<string, unknown>>;

/** Receipts of the first two versions counted revisions, which say nothing about working generations. */
const NO_GENERATIONS = { version: 3, baseWorkingGeneration: null, resultingWorkingGeneration: null } as const;

/** Null when the receipt is of no known version or can't be read. */
export function upgradeLegacyReceipt(stored: StoredReceipt, impact: MutationImpact): ReceiptBasis | null {
  if (stored.version === 2) return upgradeSecondVersion(stored);
  if (stored.version === 1) return upgradeFirstVersion(stored, impact);
  return null;
}

function upgradeSecondVersion({ changes, revert, ...stored }: StoredReceipt): ReceiptBasis | null {
  const inverse = readGuardedInverse(revert);
  if (!isClockValue(stored.baseRevision) || !isClockValue(stored.resultingRevision)) return null;
  return isChangeList(changes) && inverse ? { ...NO_GENERATIONS, changes, revert: inverse } : null;
}

/** The first version kept the whole project on both sides: what was done follows from comparing them. */
function upgradeFirstVersion(stored: StoredReceipt, impact: MutationImpact): ReceiptBasis | null {
  const [before, after] = [stored.beforeSnapshot, stored.afterSnapshot].map(completeTracks);
  if (!before || !after) return null;
  try {
    const revert = buildGuardedProjectInverse(before, after, affectedEntityIds(impact));
    validateOps(revert.inverseOps);
    return { ...NO_GENERATIONS, changes: buildNormalizedProjectChanges(before, after), revert };
  } catch {
    return null;
  }
}

/** The whole snapshot with the track fields that came later; null when something else is missing. */
function completeTracks(snapshot: unknown): EngineProjectSnapshot | null {
  if (!isRecord(snapshot) || !Array.isArray(snapshot.tracks)) return null;
  const tracks = snapshot.tracks.map((track: unknown, orderIndex) =>
    isRecord(track) ? { orderIndex, recordArmed: false, monitorEnabled: false, ...track } : track,
  );
  const completed = { ...snapshot, tracks };
  return isWholeSnapshot(completed) ? completed : null;
}

export function affectedEntityIds(impact: MutationImpact): AffectedEntityIds {
  return {
    trackIds: impact.affectedTrackIds,
    deletedTrackIds: impact.deletedTrackIds,
    clipIds: impact.affectedClipIds,
    deletedClipIds: impact.deletedClipIds,
    automationLaneIds: impact.affectedAutomationLaneIds,
    deletedAutomationLaneIds: impact.deletedAutomationLaneIds,
    projectUpdated: impact.projectUpdated,
  };
}
