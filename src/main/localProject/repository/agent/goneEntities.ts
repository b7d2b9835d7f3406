import type { RevertedEntity } from "@corvane/agent";
import { type EngineProjectSnapshot, type EntitySnapshots, selectById } from "@corvane/project-ops";
import type { RevertibleReceipt } from "./stagedInverse.ts";

const KINDS = [
  ["track", "tracks"],
  ["clip", "clips"],
  ["automation_lane", "automationLanes"],
] as const;

interface GoneEntity {
  /** With a `deletedName`, or with a `returningName`. */
  readonly entity: RevertedEntity;
  /** The changes had made or deleted it themselves. */
  readonly isOwn: boolean;
}

/**
 * What the changes, given with the newest first, have found or left in the project, and is there no more. Taking them back
 * brings only that back which they have deleted themselves.
 */
export function findGoneEntities(
  changes: readonly Pick<RevertibleReceipt, "inverse">[],
  live: EngineProjectSnapshot,
): GoneEntity[] {
  const trackIds = new Set(live.tracks.map(({ id }) => id));
  return KINDS.flatMap(([entityType, kind]) => {
    const owners = new Map<string, string | null>();
    const [found, left] = [new Map<string, string | undefined>(), new Map<string, string | undefined>()];
    for (const { inverse } of changes) {
      const { [kind]: before } = inverse.beforeSnapshots;
      const { [kind]: after } = inverse.afterSnapshots;
      for (const entity of Object.values(before)) if ("trackId" in entity) owners.set(entity.id, entity.trackId);
      for (const id of [...Object.keys(before), ...Object.keys(after)]) {
        found.set(id, nameOf(before[id]));
        if (!left.has(id)) left.set(id, nameOf(after[id]));
      }
    }
    const present = new Set(selectById<{ id: string }>(live[kind], [...left.keys()]).map(({ id }) => id));
    return [...left].flatMap(([entityId, deletedName]): GoneEntity[] => {
      const returningName = found.get(entityId);
      const isNew = returningName === undefined;
      // It goes, and nothing can come back to it.
      if (isNew) trackIds.delete(entityId);
      if (present.has(entityId)) return [];
      if (deletedName !== undefined) return [{ entity: { entityType, entityId, deletedName }, isOwn: isNew }];
      if (isNew) return [];
      // Tracks come first: by now those are known that come back themselves.
      if (entityType === "track") trackIds.add(entityId);
      const owner = owners.get(entityId) ?? null;
      const hasPlace = owner === null || trackIds.has(owner);
      return [
        { entity: { entityType, entityId, [hasPlace ? "returningName" : "deletedName"]: returningName }, isOwn: true },
      ];
    });
  });
}

interface GoingEntity {
  readonly entity: RevertedEntity;
  readonly trackId: string;
}

/** What others have put on tracks that the changes had made: it would be deleted with them. */
export function findEntitiesGoingWithTracks(
  changes: readonly Pick<RevertibleReceipt, "inverse">[],
  { clips, automationLanes = [] }: EngineProjectSnapshot,
): GoingEntity[] {
  // Where what the changes have touched lies once they are taken back: nowhere, if they have made it.
  const places = new Map<string, string | null | undefined>();
  const isNewTrack = new Map<string, boolean>();
  for (const { inverse } of changes) {
    const { beforeSnapshots: before, afterSnapshots: after } = inverse;
    for (const kind of ["clips", "automationLanes"] as const) {
      for (const id of Object.keys({ ...before[kind], ...after[kind] })) {
        const trackId = before[kind][id]?.trackId;
        // A change within a track leaves it on the one where it is by now.
        if (trackId !== after[kind][id]?.trackId) places.set(id, trackId);
      }
    }
    for (const id of Object.keys({ ...before.tracks, ...after.tracks })) isNewTrack.set(id, !before.tracks[id]);
  }
  const findGoing = (
    entityType: RevertedEntity["entityType"],
    entities: readonly { readonly id: string; readonly trackId: string | null }[],
  ) =>
    entities.flatMap(({ id, trackId: current }): GoingEntity[] => {
      const trackId = places.has(id) ? places.get(id) : current;
      return trackId && isNewTrack.get(trackId)
        ? [{ entity: { entityType, entityId: id, goesWithTrack: true }, trackId }]
        : [];
    });
  return [...findGoing("clip", clips), ...findGoing("automation_lane", automationLanes)];
}

function nameOf(entity: EntitySnapshots[(typeof KINDS)[number][1]][string] | undefined): string | undefined {
  return entity && ("name" in entity ? entity.name : "");
}
