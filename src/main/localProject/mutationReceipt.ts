import type { MutationImpact, ReceiptBasis } from "@corvane/agent";
import {
  type AffectedEntityIds,
  buildGuardedProjectInverse,
  buildNormalizedProjectChanges,
  type ClipRecord,
  decodeWorkingGeneration,
  type EngineProjectSnapshot,
  type GuardedProjectInverse,
  type ProjectMutationResult,
  retimeAudioClipToTempo,
  valuesEqual,
  type WorkingGeneration,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { affectedEntityIds, upgradeLegacyReceipt } from "./legacyMutationReceipt.ts";
import { isChangeList, mutationImpactSchema, readGuardedInverse } from "./mutationReceiptForms.ts";

/** Where an entry of the operation log keeps its receipt, within its metadata. */
export const LOCAL_MUTATION_RECEIPT_METADATA_KEY = "__localMutationReceipt";

/** What one mutation did, kept for good: it is what repeating, reverting and reviewing the mutation go by. */
export interface LocalMutationReceipt extends ReceiptBasis, MutationImpact {}

type Metadata = Readonly<Record<string, unknown>>;

/** `result` is the engine's, with its snapshot at the revision that is stored. */
export function buildLocalMutationReceipt(
  before: EngineProjectSnapshot,
  result: ProjectMutationResult,
  generations: { readonly base: WorkingGeneration; readonly resulting: WorkingGeneration },
): LocalMutationReceipt {
  const impact = mutationImpactOf(result);
  const retimed = retimedClips(before, result.snapshot);
  const clips = before.clips.map((clip) => retimed.get(clip.id) ?? clip);
  return {
    version: 3,
    baseWorkingGeneration: generations.base,
    resultingWorkingGeneration: generations.resulting,
    changes: buildNormalizedProjectChanges({ ...before, clips }, result.snapshot),
    revert: buildGuardedProjectInverse(before, result.snapshot, changedEntityIds(impact, retimed)),
    ...impact,
  };
}

/** What a mutation touched, but for the clips that only followed the tempo: they follow it back by themselves. */
export function changedEntityIds(impact: MutationImpact, retimed: ReadonlyMap<string, ClipRecord>): AffectedEntityIds {
  const ids = affectedEntityIds(impact);
  return { ...ids, clipIds: ids.clipIds?.filter((id) => !retimed.has(id)) };
}

/** The audio clips to which nothing happened but another tempo, as they are after it. A song may have hundreds of them. */
export function retimedClips(
  before: EngineProjectSnapshot,
  { project: { tempo }, clips }: EngineProjectSnapshot,
): ReadonlyMap<string, ClipRecord> {
  if (before.project.tempo === tempo) return new Map();
  const earlier = new Map(before.clips.map((clip) => [clip.id, clip]));
  const retimed = clips.filter((clip) => {
    const known = earlier.get(clip.id);
    if (!clip.audioState || !known || known === clip) return false;
    return valuesEqual({ ...retimeAudioClipToTempo(known, tempo), version: clip.version }, clip);
  });
  return new Map(retimed.map((clip) => [clip.id, clip]));
}

/** The receipt in an entry's metadata, in its present form whatever program wrote it; null when none can be read. */
export function readLocalMutationReceipt(metadata: Metadata | undefined): LocalMutationReceipt | null {
  const stored = metadata?.[LOCAL_MUTATION_RECEIPT_METADATA_KEY];
  if (!isRecord(stored)) return null;
  const { data: impact } = mutationImpactSchema.safeParse(stored);
  if (!impact) return null;
  const basis = stored.version === 3 ? readReceiptBasis(stored) : upgradeLegacyReceipt(stored, impact);
  return basis && { ...basis, ...impact };
}

function readReceiptBasis({ changes, revert, ...stored }: Metadata): ReceiptBasis | null {
  const baseWorkingGeneration = readGeneration(stored.baseWorkingGeneration);
  const resultingWorkingGeneration = readGeneration(stored.resultingWorkingGeneration);
  const inverse = readGuardedInverse(revert);
  if (baseWorkingGeneration === undefined || resultingWorkingGeneration === undefined) return null;
  if (!isChangeList(changes) || !inverse) return null;
  return { version: 3, baseWorkingGeneration, resultingWorkingGeneration, changes, revert: inverse };
}

/** Undefined for what neither is a generation nor says that there is none. */
function readGeneration(stored: unknown): WorkingGeneration | null | undefined {
  return stored === null ? null : (decodeWorkingGeneration(stored) ?? undefined);
}

/** The metadata with its older receipt in the present form; null when there is nothing to bring up to date. */
export function upgradeLocalMutationReceiptMetadata(metadata: Metadata): Metadata | null {
  const stored = metadata[LOCAL_MUTATION_RECEIPT_METADATA_KEY];
  if (!isRecord(stored) || stored.version === 3) return null;
  const receipt = readLocalMutationReceipt(metadata);
  return receipt && withLocalMutationReceipt(metadata, receipt);
}

export function withLocalMutationReceipt(metadata: Metadata | undefined, receipt: LocalMutationReceipt): Metadata {
  return { ...metadata, [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: receipt };
}

/** What the page gets of a receipt. */
export function toReceiptBasis(receipt: LocalMutationReceipt): ReceiptBasis {
  const { version, baseWorkingGeneration, resultingWorkingGeneration, changes, revert } = receipt;
  return { version, baseWorkingGeneration, resultingWorkingGeneration, changes, revert };
}

export function resolveLocalMutationReceiptInverse(receipt: LocalMutationReceipt): GuardedProjectInverse {
  return receipt.revert;
}

function mutationImpactOf(result: ProjectMutationResult): MutationImpact {
  return {
    affectedTrackIds: [...result.affectedTrackIds],
    affectedClipIds: [...result.affectedClipIds],
    affectedAutomationLaneIds: [...result.affectedAutomationLaneIds],
    deletedClipIds: [...result.deletedClipIds],
    deletedTrackIds: [...result.deletedTrackIds],
    deletedAutomationLaneIds: [...result.deletedAutomationLaneIds],
    projectUpdated: result.projectUpdated,
  };
}
