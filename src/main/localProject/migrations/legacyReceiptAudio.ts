import type { OperationMetadata } from "@corvane/agent";
import type {
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  ProjectOperation,
  ProjectTempo,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import { LOCAL_MUTATION_RECEIPT_METADATA_KEY } from "../mutationReceipt.ts";
import { applyOpsToSnapshot } from "../repository/replay.ts";
import type { AssetDurations } from "./assetDurations.ts";
import { migrateLegacyAudioSnapshot, migrateLegacyClipRecord } from "./legacyAudioClips.ts";
import { convertLegacyAudioOperation } from "./legacyAudioOperations.ts";

type StoredRecord = Readonly<Record<string, unknown>>;

/**
 * The metadata with the audio clips of its receipt in the present form. What the receipt doesn't say of the project is
 * taken from `fallback`, the project as it is now.
 */
export function migrateLocalMutationReceiptMetadata(
  metadata: OperationMetadata,
  fallback: EngineProjectSnapshot,
  durations: AssetDurations,
): OperationMetadata {
  const receipt = metadata[LOCAL_MUTATION_RECEIPT_METADATA_KEY];
  if (!isRecord(receipt)) return metadata;
  const migrated =
    receipt.version === 1
      ? migrateV1Receipt(receipt, durations)
      : receipt.version === 2
        ? migrateV2Receipt(receipt, fallback, durations)
        : receipt;
  return migrated === receipt ? metadata : { ...metadata, [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: migrated };
}

function migrateV1Receipt(receipt: StoredRecord, durations: AssetDurations): StoredRecord {
  const { beforeSnapshot, afterSnapshot } = receipt;
  if (!isRecord(beforeSnapshot) || !isRecord(afterSnapshot)) return receipt;
  const migrate = (snapshot: unknown) => migrateLegacyAudioSnapshot(snapshot as EngineProjectSnapshot, durations);
  return { ...receipt, beforeSnapshot: migrate(beforeSnapshot), afterSnapshot: migrate(afterSnapshot) };
}

export function migrateV2Receipt(
  receipt: StoredRecord,
  fallback: EngineProjectSnapshot,
  durations: AssetDurations,
): StoredRecord {
  const { revert, changes } = receipt;
  if (!isRecord(revert)) return receipt;
  const [before, after] = [recordOf(revert.beforeSnapshots), recordOf(revert.afterSnapshots)] as const;
  const projects = [recordOf(after.project), recordOf(before.project), fallback.project];
  const tempo = projects.map((project) => project.tempo).find((value) => typeof value === "number") as ProjectTempo;
  const [beforeSnapshots, afterSnapshots] = [before, after].map((entities) =>
    isRecord(entities.clips)
      ? { ...entities, clips: migrateEntitySnapshotMap(entities.clips, tempo, durations) }
      : entities,
  ) as [StoredRecord, StoredRecord];

  const { inverseOps } = revert;
  const result = overlaySnapshot(fallback, beforeSnapshots, afterSnapshots);
  return {
    ...receipt,
    ...(Array.isArray(changes) && { changes: changes.map((change) => migrateChange(change, tempo, durations)) }),
    revert: {
      ...revert,
      beforeSnapshots,
      afterSnapshots,
      ...(Array.isArray(inverseOps) && { inverseOps: migrateInverseOperations(result, inverseOps, durations) }),
    },
  };
}

/** Clips by id. */
export function migrateEntitySnapshotMap(
  clips: StoredRecord,
  tempo: ProjectTempo,
  durations: AssetDurations,
): StoredRecord {
  const migrated = Object.entries(clips).map(([id, clip]) => [id, migrateClip(clip, tempo, durations)]);
  return Object.fromEntries(migrated);
}

/** A change of a whole clip, which was made or deleted, holds the clip. */
function migrateChange(change: unknown, tempo: ProjectTempo, durations: AssetDurations): unknown {
  if (!isRecord(change) || typeof change.path !== "string" || !/^clips\.[^.]+$/.test(change.path)) return change;
  const sides = (["before", "after"] as const).filter((side) => Object.hasOwn(change, side));
  const migrated = sides.map((side) => [side, migrateClip(change[side], tempo, durations)]);
  return { ...change, ...Object.fromEntries(migrated) };
}

function migrateClip(clip: unknown, tempo: ProjectTempo, durations: AssetDurations): unknown {
  return isRecord(clip) ? migrateLegacyClipRecord(clip as unknown as ClipRecord, tempo, durations) : clip;
}

/** The project right after the receipt's mutation, as far as the receipt tells. */
function overlaySnapshot(
  fallback: EngineProjectSnapshot,
  before: StoredRecord,
  after: StoredRecord,
): EngineProjectSnapshot {
  return {
    ...fallback,
    project: { ...fallback.project, ...(recordOf(after.project) as Partial<ProjectMetadataRecord>) },
    tracks: overlayEntityMap(fallback.tracks, recordOf(before.tracks), recordOf(after.tracks)),
    clips: overlayEntityMap(fallback.clips, recordOf(before.clips), recordOf(after.clips)),
  };
}

/** The entities without those that the mutation deleted, and with those that it left behind. */
export function overlayEntityMap<Entity extends { readonly id: string }>(
  entities: readonly Entity[],
  before: StoredRecord,
  after: StoredRecord,
): Entity[] {
  const overlaid = new Map(entities.map((entity) => [entity.id, entity]));
  for (const id of Object.keys(before)) if (!Object.hasOwn(after, id)) overlaid.delete(id);
  for (const [id, entity] of Object.entries(after)) if (isRecord(entity)) overlaid.set(id, entity as unknown as Entity);
  return [...overlaid.values()];
}

/**
 * Taking an edit back need not work on the project as it is put together here, so what doesn't apply is kept. Only a
 * clip's deletion after that of its track goes: the track took the clip with it.
 */
function migrateInverseOperations(
  snapshot: EngineProjectSnapshot,
  given: readonly ProjectOperation[],
  durations: AssetDurations,
): ProjectOperation[] {
  const operations: ProjectOperation[] = [];
  const goneWithTrack = new Set<string>();
  let staged = snapshot;
  for (const legacy of given) {
    const operation = convertLegacyAudioOperation(staged, legacy, durations);
    if (operation.type === "clip.delete" && goneWithTrack.has(operation.clipId)) continue;
    if (operation.type === "track.delete") {
      for (const { id, trackId } of staged.clips) if (trackId === operation.trackId) goneWithTrack.add(id);
    }
    operations.push(operation);
    try {
      staged = applyOpsToSnapshot(staged, [operation], 0).snapshot;
    } catch {
      // Those after it are judged without it.
    }
  }
  return operations;
}

function recordOf(value: unknown): StoredRecord {
  return isRecord(value) ? value : {};
}
