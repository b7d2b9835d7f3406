/*
 * Removes a track's instrumentId and a project's updatedAt when the value is null or undefined, so
 * that the key itself is gone. A sync event gets both treatments through one shared helper: each
 * of its tracks, and its project if it has one.
 */
import type { ProjectSyncEvent } from "@corvane/project-ops";

// The service writes some missing values as null. The page's records have no such field then.

type WithoutNull<Item, Key extends keyof Item> = Omit<Item, Key> & { [Each in Key]?: NonNullable<Item[Each]> };

export function omitNullInstrumentId<Track extends { instrumentId?: string | null }>(track: Track) {
  return omitNull(track, "instrumentId");
}

export function omitNullUpdatedAt<Project extends { updatedAt?: string | null }>(project: Project) {
  return omitNull(project, "updatedAt");
}

export function normalizeProjectSyncEvent(event: ProjectSyncEvent) {
  const { project, ...rest } = event;
  return {
    ...rest,
    tracks: event.tracks.map(omitNullInstrumentId),
    ...(project && { project: omitNullUpdatedAt(project) }),
  };
}

function omitNull<Item extends object, Key extends keyof Item>(item: Item, key: Key): WithoutNull<Item, Key> {
  const { [key]: value, ...rest } = item;
  // An item that has a value comes back as the same object, not as a copy.
  return (value === null || value === undefined ? rest : item) as WithoutNull<Item, Key>;
}
