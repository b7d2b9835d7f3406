/*
 * Finds the track an operation names or refuses with `P0001`, refuses an id already taken, and
 * stores a changed track while noting its id for the batch.
 */
import { nextEntityVersion } from "./clocks.ts";
import { ProjectOpError } from "./errors.ts";
import type { EngineProjectSnapshot, TrackRecord } from "./records.ts";
import { appendUnique, type BatchIds, findTrack, replaceTrack, type WorkingSnapshot } from "./workingSnapshot.ts";

export function requireTrack(snapshot: EngineProjectSnapshot, trackId: string): TrackRecord {
  const track = findTrack(snapshot, trackId);
  if (!track) throw new ProjectOpError("Track not found", "P0001");
  return track;
}

export function assertNewTrackId(snapshot: EngineProjectSnapshot, id: string): void {
  if (findTrack(snapshot, id)) throw new ProjectOpError(`Track already exists: ${id}`, "P0001");
}

/** Puts the changed track in its own place, as the track's next version. */
export function storeChangedTrack(snapshot: WorkingSnapshot, track: TrackRecord, ids: BatchIds): void {
  // Raises the version the given track carries, so callers pass the old one and store once per
  // change.
  replaceTrack(snapshot, { ...track, version: nextEntityVersion(track.version) });
  appendUnique(ids.affectedTrackIds, track.id);
}
