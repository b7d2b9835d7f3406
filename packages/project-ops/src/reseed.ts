/*
 * Finds what a local project has that its cloud copy lacks, and builds the operations that make it
 * again. `missingFromCloud` gives lists of ids, which `missingCount` adds up and
 * `recreateMissingOps` turns into operations by looking the records up in a local snapshot.
 * Nothing is applied here.
 */
import type { ProjectOperation } from "./operationForms.ts";
import { locallyCreatedIds } from "./operationTargets.ts";
import { selectById } from "./projection.ts";
import type { EngineProjectSnapshot } from "./records.ts";
import { buildClipRestoreOps } from "./restore/clipRestoreOps.ts";
import { buildLaneRestoreOps } from "./restore/laneRestoreOps.ts";
import { buildTrackCreateOps } from "./restore/trackCreateOps.ts";

/** The ids of what this device has and the hosted service has lost, in the order of the local snapshot. */
export interface MissingFromCloud {
  readonly tracks: readonly string[];
  readonly clips: readonly string[];
  readonly automationLanes: readonly string[];
}

/** The operations are those that still wait: what they create or delete is not missing. */
export function missingFromCloud(
  local: EngineProjectSnapshot,
  cloud: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): MissingFromCloud {
  // One set serves all three kinds, so an id found under one kind also counts for the others. A
  // create that still waits makes its entity itself; making it here too would use the same id
  // twice.
  const accountedFor = new Set([
    ...[...cloud.tracks, ...cloud.clips, ...(cloud.automationLanes ?? [])].map(({ id }) => id),
    ...deletedByPending(local, operations),
    ...locallyCreatedIds(operations),
  ]);
  const missing = (entities: readonly { readonly id: string }[] = []) =>
    entities.map(({ id }) => id).filter((id) => !accountedFor.has(id));
  return {
    tracks: missing(local.tracks),
    clips: missing(local.clips),
    automationLanes: missing(local.automationLanes),
  };
}

export function missingCount({ tracks, clips, automationLanes }: MissingFromCloud): number {
  return tracks.length + clips.length + automationLanes.length;
}

/**
 * A track's deletion names only the track, so the clips and lanes that go with it are looked up by
 * `trackId` in the given snapshot.
 */
export function deletedByPending(
  { clips, automationLanes = [] }: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): Set<string> {
  const deleted = operations.flatMap((op) => {
    switch (op.type) {
      case "track.delete": {
        const own = [...clips, ...automationLanes].filter(({ trackId }) => trackId === op.trackId);
        return [op.trackId, ...own.map(({ id }) => id)];
      }
      case "clip.delete":
        return [op.clipId];
      case "automation.lane.delete":
        return [op.laneId];
      default:
        return [];
    }
  });
  return new Set(deleted);
}

export function recreateMissingOps(
  local: Pick<EngineProjectSnapshot, "tracks" | "clips" | "automationLanes">,
  missing: MissingFromCloud,
): ProjectOperation[] {
  // Tracks come first because clips and lanes refer to them by id. With undefined as the later
  // state a clip counts as gone, which gives one `clip.create`.
  return [
    ...selectById(local.tracks, missing.tracks).flatMap(buildTrackCreateOps),
    ...selectById(local.clips, missing.clips).flatMap((clip) => buildClipRestoreOps(clip, undefined).ops),
    ...selectById(local.automationLanes, missing.automationLanes).flatMap((lane) =>
      buildLaneRestoreOps(lane.id, lane, undefined),
    ),
  ];
}
