/*
 * Checks the maps from source ids to copy ids that come with a track's duplication, and turns them
 * into a Map. Clips and lanes go through the same checks and differ only in their wording and in
 * whether a map may be absent.
 */
import { isRecord } from "@corvane/sound-catalog";
import { ProjectOpError } from "./errors.ts";

interface Named {
  readonly id: string;
}

/**
 * The ids that "track.duplicate" brings for the copies of a track's clips. Each clip must have one, so that whoever
 * replays the operation, or goes on editing the copies, meets the same ids.
 */
export function requireClipCopyIds(
  given: unknown,
  sources: readonly Named[],
  existing: readonly Named[],
): ReadonlyMap<string, string> {
  if (!isRecord(given)) throw malformed("clipIds map is required");
  return requireCopyIds(given, sources, existing, {
    field: "clipIds",
    source: "clip",
    badId: "destination ids must be valid uuids",
    incomplete: "must map every source clip exactly once",
  });
}

/** The same for its lanes, where a track without any needs no map. */
export function requireLaneCopyIds(
  given: unknown,
  sources: readonly Named[],
  existing: readonly Named[],
): ReadonlyMap<string, string> {
  // Anything that isn't a record counts as an empty map, which then passes only if there are no
  // lanes to copy.
  return requireCopyIds(isRecord(given) ? given : {}, sources, existing, {
    field: "automationLaneIds",
    source: "lane",
    badId: "destination ids are required",
    incomplete:
      sources.length === 0
        ? "must be omitted or empty when source has no automation lanes"
        : "must map every source automation lane exactly once",
  });
}

function requireCopyIds(
  given: Readonly<Record<string, unknown>>,
  sources: readonly Named[],
  existing: readonly Named[],
  wording: { field: string; source: string; badId: string; incomplete: string },
): ReadonlyMap<string, string> {
  const { field, source, badId, incomplete } = wording;
  const entries = Object.entries(given);
  // Keys of an object can't repeat, so equal counts together with the check for unknown sources
  // below mean that each source is mapped. None has to be searched for as absent.
  if (entries.length !== sources.length) throw malformed(`${field} ${incomplete}`);

  const sourceIds = new Set(sources.map(({ id }) => id));
  const copyIds = new Map<string, string>();
  for (const [sourceId, copyId] of entries) {
    if (!sourceIds.has(sourceId)) throw malformed(`${field} contains unknown source ${source} ids`);
    if (typeof copyId !== "string" || copyId === "") throw malformed(`${field} ${badId}`);
    copyIds.set(sourceId, copyId);
  }

  // If two sources both map to "x", the map has two entries but the set only one.
  const taken = new Set(copyIds.values());
  if (taken.size !== copyIds.size) throw malformed(`${field} destination ids must be unique`);
  // A clash with an existing id has a code of its own, apart from the one for a malformed map.
  if (existing.some(({ id }) => taken.has(id))) {
    throw new ProjectOpError(`track.duplicate ${field} destination ids must not already exist`, "P0001");
  }
  return copyIds;
}

function malformed(fault: string): ProjectOpError {
  return new ProjectOpError(`track.duplicate ${fault}`, "22023");
}
