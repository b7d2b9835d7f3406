import type { ReturnedTrack } from "@corvane/agent";
import {
  createdIds,
  type EngineProjectSnapshot,
  findTrack,
  firstAvailableDisplayName,
  type ProjectOperation,
  recreateMissingOps,
  trackNames,
  withoutMissingTargets,
} from "@corvane/project-ops";

export interface WithReturnedTracks {
  readonly ops: readonly ProjectOperation[];
  readonly tracks: readonly ReturnedTrack[];
  /** How many operations were only about what has gone with the tracks. */
  readonly lostCount: number;
}

/**
 * Somebody records on a track while another person deletes it. The recording exists nowhere else, so the track comes back
 * for it, empty but for that. `former` is the project as it was before the deletion arrived.
 */
export function returnTracksFor(
  ops: readonly ProjectOperation[],
  live: EngineProjectSnapshot,
  former: EngineProjectSnapshot | undefined,
): WithReturnedTracks {
  const made = new Set(ops.flatMap(createdIds));
  const needed = ops.flatMap((op) => (op.type === "clip.create" ? op.clip.trackId : []));
  const missing = new Set(needed.filter((id) => !made.has(id) && !findTrack(live, id)));
  const tracks = former?.tracks.filter(({ id }) => missing.has(id)) ?? [];
  if (tracks.length === 0 || !former) return { ops, tracks: [], lostCount: 0 };
  const names = trackNames(live);
  const renamed = tracks.map((track) => {
    const name = firstAvailableDisplayName(track.name, names);
    names.push(name);
    return { ...track, name };
  });
  const ids = { tracks: renamed.map(({ id }) => id), clips: [], automationLanes: [] };
  const recreation = recreateMissingOps({ ...former, tracks: renamed }, ids);
  // The room that the take needed was made by cutting clips that have gone with the track.
  const wanted = [...recreation, ...ops];
  const possible = withoutMissingTargets(live, wanted);
  return {
    ops: possible,
    tracks: renamed.map(({ id, name }) => ({ trackId: id, name })),
    lostCount: wanted.length - possible.length,
  };
}
