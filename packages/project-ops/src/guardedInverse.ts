import { z } from "zod";
import { withLastingTarget } from "./automationTargets.ts";
import { clipsOnTrack } from "./clipsOnTrack.ts";
import { collator } from "./collation.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { selectById } from "./projection.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackRecord,
} from "./records.ts";
import { clipsCollide } from "./restore/freeSlots.ts";
import { restoreEntities } from "./restore/restoreEntities.ts";
import { projectOperationSchema } from "./schema.ts";
import type { TouchedIds } from "./workingSnapshot.ts";

/** What a batch touched, in the form in which its inverse and its history step are asked for. An absent list is empty. */
export interface AffectedEntityIds {
  readonly trackIds?: readonly string[];
  readonly deletedTrackIds?: readonly string[];
  readonly clipIds?: readonly string[];
  readonly deletedClipIds?: readonly string[];
  readonly automationLaneIds?: readonly string[];
  readonly deletedAutomationLaneIds?: readonly string[];
  readonly projectUpdated?: boolean;
}

export function affectedEntityIds(touched: TouchedIds & { readonly projectUpdated: boolean }): AffectedEntityIds {
  return {
    trackIds: touched.affectedTrackIds,
    deletedTrackIds: touched.deletedTrackIds,
    clipIds: touched.affectedClipIds,
    deletedClipIds: touched.deletedClipIds,
    automationLaneIds: touched.affectedAutomationLaneIds,
    deletedAutomationLaneIds: touched.deletedAutomationLaneIds,
    projectUpdated: touched.projectUpdated,
  };
}

/** The touched entities that exist on one side of a batch, by id. */
export interface EntitySnapshots {
  readonly tracks: Readonly<Record<string, TrackRecord>>;
  readonly clips: Readonly<Record<string, ClipRecord>>;
  readonly automationLanes: Readonly<Record<string, AutomationLaneRecord>>;
  /** On both sides when the batch updated the project, else on neither. */
  readonly project?: ProjectMetadataRecord;
}

/** What takes a batch back, with what it touched as it was before and after. Receipts keep it in this form. */
export interface GuardedProjectInverse {
  readonly supported: boolean;
  /** Why the batch can't be taken back. */
  readonly reason?: string;
  readonly inverseOps: readonly ProjectOperation[];
  readonly beforeSnapshots: EntitySnapshots;
  readonly afterSnapshots: EntitySnapshots;
}

/** To be given the two sides of one batch, and what the engine says that it touched. */
export function buildGuardedProjectInverse(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  affected: AffectedEntityIds,
): GuardedProjectInverse {
  const [beforeSnapshots, afterSnapshots] = entitySidesOf(before, after, affected);
  const inverse = invert(before, after, beforeSnapshots, afterSnapshots);
  return { ...inverse, beforeSnapshots, afterSnapshots };
}

/**
 * What a batch touched, on either side. With the sounds that a faster tempo had laid over the touched ones: whoever takes
 * the batch back then knows that these may lie there.
 */
export function entitySidesOf(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  affected: AffectedEntityIds,
): readonly [before: EntitySnapshots, after: EntitySnapshots] {
  const clipIds = new Set([...(affected.clipIds ?? []), ...(affected.deletedClipIds ?? [])]);
  const overlapping = [before, after].flatMap((snapshot) =>
    selectById(snapshot.clips, [...clipIds]).flatMap((clip) => soundsOver(clip, snapshot)),
  );
  const touched = { ...affected, clipIds: [...clipIds.union(new Set(overlapping))] };
  return [entitySnapshotsOf(before, touched), entitySnapshotsOf(after, touched)];
}

function soundsOver(clip: ClipRecord, snapshot: EngineProjectSnapshot): string[] {
  if (!clip.audioState) return [];
  const near = clipsOnTrack(snapshot, clip.trackId).around(clip.startBeat, clip.lengthBeats);
  return near.filter((other) => clipsCollide(clip, other)).map(({ id }) => id);
}

function entitySnapshotsOf(snapshot: EngineProjectSnapshot, affected: AffectedEntityIds): EntitySnapshots {
  const pick = <Entity extends { readonly id: string }>(
    entities: readonly Entity[] = [],
    affectedIds: readonly string[] = [],
    deletedIds: readonly string[] = [],
  ) => {
    const touched = selectById(entities, [...affectedIds, ...deletedIds]);
    return Object.fromEntries(touched.map((entity) => [entity.id, entity]));
  };
  return {
    tracks: pick(snapshot.tracks, affected.trackIds, affected.deletedTrackIds),
    clips: pick(snapshot.clips, affected.clipIds, affected.deletedClipIds),
    automationLanes: pick(snapshot.automationLanes, affected.automationLaneIds, affected.deletedAutomationLaneIds),
    ...(affected.projectUpdated && { project: snapshot.project }),
  };
}

type Inverse = Pick<GuardedProjectInverse, "supported" | "reason" | "inverseOps">;

function invert(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  earlier: EntitySnapshots,
  later: EntitySnapshots,
): Inverse {
  const [deletedTrackId] = Object.keys(earlier.tracks)
    .filter((id) => !Object.hasOwn(later.tracks, id))
    .sort();
  if (deletedTrackId) {
    return unsupported(`Cannot build inverse for deleted track ${deletedTrackId} without create payload`);
  }

  const lanes = statesBefore(earlier.automationLanes, later.automationLanes);
  const { operations, kept } = restoreEntities(after, {
    project: earlier.project,
    tracks: statesBefore(earlier.tracks, later.tracks),
    clips: statesBefore(earlier.clips, later.clips, collator.compare),
    automationLanes: new Map([...lanes].map(([id, lane]) => [id, lane && withLastingTarget(lane, before.tracks)])),
  });
  if (kept[0]) return unsupported(kept[0].reason);
  // An inverse that can't be read back would take the record of its whole batch with it.
  const { error } = z.array(projectOperationSchema).safeParse(operations);
  if (error) return unsupported(`The earlier state holds a value that is refused by now: ${error.issues[0]?.message}`);
  const isLaneDeletion = ({ type }: ProjectOperation) => type === "automation.lane.delete";
  const inverseOps = [...operations.filter(isLaneDeletion), ...operations.filter((op) => !isLaneDeletion(op))];
  return { supported: true, inverseOps };
}

function unsupported(reason: string): Inverse {
  return { supported: false, reason, inverseOps: [] };
}

/** In the order of the ids, with null for what the batch created. */
function statesBefore<Entity>(
  earlier: Readonly<Record<string, Entity>>,
  later: Readonly<Record<string, Entity>>,
  compare?: (a: string, b: string) => number,
): Map<string, Entity | null> {
  const ids = [...new Set([...Object.keys(earlier), ...Object.keys(later)])].sort(compare);
  return new Map(ids.map((id) => [id, Object.hasOwn(earlier, id) ? earlier[id]! : null]));
}
