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

/** What others have put since on tracks that the changes had made: it would be deleted with them. */
export function findEntitiesGoingWithTracks(
  changes: readonly Pick<RevertibleReceipt, "inverse">[],
  { clips, automationLanes = [] }: EngineProjectSnapshot,
): RevertedEntity[] {
  // Where the changes found what they touched first: nowhere, if they have made it.
  const foundOn = new Map<string, string | null | undefined>();
  const isNewTrack = new Map<string | null | undefined, boolean>();
  for (const { inverse } of changes) {
    const { beforeSnapshots: before, afterSnapshots: after } = inverse;
    for (const side of [before, after]) {
      for (const id of Object.keys(side.clips)) foundOn.set(id, before.clips[id]?.trackId);
      for (const id of Object.keys(side.automationLanes)) foundOn.set(id, before.automationLanes[id]?.trackId);
      for (const id of Object.keys(side.tracks)) isNewTrack.set(id, !before.tracks[id]);
    }
  }
  const putSince = (
    entityType: RevertedEntity["entityType"],
    entities: readonly { readonly id: string; readonly trackId: string | null }[],
  ) =>
    entities.flatMap(({ id, trackId }): RevertedEntity[] =>
      isNewTrack.get(trackId) && isNewTrack.get(foundOn.has(id) ? foundOn.get(id) : trackId)
        ? [{ entityType, entityId: id, goesWithTrack: true }]
        : [],
    );
  return [...putSince("clip", clips), ...putSince("automation_lane", automationLanes)];
}

function nameOf(entity: EntitySnapshots[(typeof KINDS)[number][1]][string] | undefined): string | undefined {
  return entity && ("name" in entity ? entity.name : "");
}
