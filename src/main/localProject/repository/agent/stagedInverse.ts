import { type AgentRevertMode, isRevertible, type NotesSince, planInverseOn } from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  type EntitySnapshots,
  findGuardedInverseConflicts,
  type GuardedInverseConflict,
  type GuardedProjectInverse,
  type HistoryMeter,
  operationRefusal,
  type ProjectOperation,
  type TrackRecord,
} from "@corvane/project-ops";
import { isOverwritten } from "./overwrittenEdits.ts";

interface ProjectWithout {
  readonly snapshot: EngineProjectSnapshot;
  /** What makes it of the given one; none for what goes only with its track. */
  readonly operations: readonly ProjectOperation[];
}

type StagedInverse =
  | (ProjectWithout & {
      readonly status: "staged";
      /** What others have changed since, and was overwritten by force. */
      readonly overwritten: readonly GuardedInverseConflict[];
    })
  | { readonly status: "conflict"; readonly conflicts: readonly GuardedInverseConflict[] };

/**
 * Tries what the project is without a mutation. Only what `findReceiptsUndoneByTrackDelete` names may not be revertible
 * by itself. A refusal of the engine is thrown.
 */
export function stageReceiptInverse(
  snapshot: EngineProjectSnapshot,
  { inverse, meter, notesSince }: RevertibleReceipt,
  mode: AgentRevertMode,
  time: number,
): StagedInverse {
  // A mutation that changed nothing leaves nothing to take back, whatever others have done since.
  if (hasNothingToTakeBack(inverse)) return { status: "staged", snapshot, operations: [], overwritten: [] };
  const changedSince = findGuardedInverseConflicts(
    snapshot,
    withLaterNamesAndPlaces(inverse, snapshot),
    inverse.beforeSnapshots,
  );
  const now = new Date(time).toISOString();
  let without: ProjectWithout;
  try {
    without = isRevertible(inverse)
      ? planInverseOn(snapshot, inverse, { meter, now: () => now, notesSince })
      : { snapshot: withEntitiesBefore(snapshot, inverse), operations: [] };
  } catch (error) {
    if (mode === "force" || changedSince.length === 0 || !operationRefusal(error)) throw error;
    return { status: "conflict", conflicts: changedSince };
  }
  const overwritten = changedSince.filter((entity) => isOverwritten(entity, inverse, snapshot, without.snapshot));
  if (mode === "guarded" && overwritten.length > 0) return { status: "conflict", conflicts: overwritten };
  return { status: "staged", ...without, overwritten };
}

export const hasNothingToTakeBack = ({ supported, inverseOps }: GuardedProjectInverse): boolean =>
  supported && inverseOps.length === 0;

/**
 * A track or clip that was renamed since keeps that name when something else of it is taken back, and so does a track its
 * place: each new one above has moved it.
 */
function withLaterNamesAndPlaces(
  { beforeSnapshots: before, afterSnapshots: after }: GuardedProjectInverse,
  { tracks, clips }: EngineProjectSnapshot,
): EntitySnapshots {
  return {
    ...after,
    tracks: placedAs(tracks, before.tracks, renamedAs(tracks, before.tracks, after.tracks)),
    clips: renamedAs(clips, before.clips, after.clips),
  };
}

function renamedAs<Entity extends { readonly id: string; readonly name: string }>(
  live: readonly Entity[],
  before: ById<Entity>,
  after: ById<Entity>,
): ById<Entity> {
  const names = new Map(live.map(({ id, name }) => [id, name]));
  return Object.fromEntries(
    Object.entries(after).map(([id, entity]) => {
      const name = before[id]?.name === entity.name ? names.get(id) : undefined;
      return [id, name === undefined ? entity : { ...entity, name }];
    }),
  );
}

function placedAs(
  live: readonly TrackRecord[],
  before: ById<TrackRecord>,
  after: ById<TrackRecord>,
): ById<TrackRecord> {
  const places = new Map(live.map(({ id, orderIndex }) => [id, orderIndex]));
  return Object.fromEntries(
    Object.entries(after).map(([id, track]) => {
      const wasMoved = before[id] !== undefined && before[id].orderIndex !== track.orderIndex;
      return [id, { ...track, orderIndex: (wasMoved ? undefined : places.get(id)) ?? track.orderIndex }];
    }),
  );
}

function withEntitiesBefore(
  snapshot: EngineProjectSnapshot,
  { beforeSnapshots: before, afterSnapshots: after }: GuardedProjectInverse,
): EngineProjectSnapshot {
  const { tracks, clips, automationLanes } = snapshot;
  return {
    ...snapshot,
    tracks: restored(tracks, before.tracks, after.tracks),
    clips: restored(clips, before.clips, after.clips),
    ...(automationLanes && {
      automationLanes: restored(automationLanes, before.automationLanes, after.automationLanes),
    }),
  };
}

type ById<Entity> = Readonly<Record<string, Entity>>;

function restored<Entity extends { readonly id: string }>(
  live: readonly Entity[],
  before: ById<Entity>,
  after: ById<Entity>,
): Entity[] {
  return live.flatMap((entity) => {
    if (!Object.hasOwn(after, entity.id)) return [entity];
    return Object.hasOwn(before, entity.id) ? [before[entity.id]!] : [];
  });
}

export interface RevertibleReceipt {
  readonly reference: string;
  readonly inverse: GuardedProjectInverse;
  /** Of the project on either side of the mutation, where that is known. */
  readonly meter?: HistoryMeter;
  /** What was written in its clips after it, where that is known. */
  readonly notesSince?: NotesSince;
}

/**
 * The mutations that can't be taken back by themselves and needn't be, since they only worked on tracks that others of
 * the list created: who takes those back deletes the tracks with everything on them. Goes from each one's reference to
 * those of the others. The list is given with the newest first.
 */
export function findReceiptsUndoneByTrackDelete(
  receipts: readonly RevertibleReceipt[],
): ReadonlyMap<string, readonly string[]> {
  const creators = new Map<string | null, string>();
  const undone = new Map<string, readonly string[]>();
  for (const { reference, inverse } of receipts.toReversed()) {
    if (isRevertible(inverse)) {
      const { beforeSnapshots: before, afterSnapshots: after } = inverse;
      for (const trackId of missingIn(before.tracks, after.tracks)) creators.set(trackId, reference);
    } else if (!changesProjectOrRemoves(inverse)) {
      const touched = touchedTrackIds(inverse).map((trackId) => creators.get(trackId));
      const found = touched.filter((creator) => creator !== undefined);
      if (touched.length > 0 && found.length === touched.length) undone.set(reference, [...new Set(found)]);
    }
  }
  return undone;
}

function changesProjectOrRemoves({ beforeSnapshots: before, afterSnapshots: after }: GuardedProjectInverse): boolean {
  return (
    after.project !== undefined ||
    missingIn(after.tracks, before.tracks).length > 0 ||
    missingIn(after.clips, before.clips).length > 0 ||
    missingIn(after.automationLanes, before.automationLanes).length > 0
  );
}

/** With a null for automation that is on no track. */
export function touchedTrackIds({ beforeSnapshots, afterSnapshots }: GuardedProjectInverse): (string | null)[] {
  const trackIdsOf = ({ tracks, clips, automationLanes }: EntitySnapshots) => [
    ...Object.keys(tracks),
    ...[...Object.values(clips), ...Object.values(automationLanes)].map(({ trackId }) => trackId),
  ];
  return [...new Set([...trackIdsOf(beforeSnapshots), ...trackIdsOf(afterSnapshots)])];
}

function missingIn(some: ById<unknown>, others: ById<unknown>): string[] {
  return Object.keys(others).filter((id) => !Object.hasOwn(some, id));
}
