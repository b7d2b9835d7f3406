// The tracks of a project are numbered from 0 without gaps, and stand in the list in that order.
import { collator } from "./collation.ts";
import type { TrackRecord } from "./records.ts";
import { appendUnique, type WorkingSnapshot } from "./workingSnapshot.ts";

/** Without an index, or with one past the end, the track comes last. A track that is there already moves. */
export function insertTrackAtOrderIndex(
  snapshot: WorkingSnapshot,
  track: TrackRecord,
  desiredIndex: number | undefined,
  affectedTrackIds: string[],
): void {
  const others = sortTracksByOrder(snapshot.tracks.filter(({ id }) => id !== track.id));
  const position = Math.max(0, Math.floor(desiredIndex ?? others.length));
  snapshot.tracks = renumber(others.toSpliced(position, 0, track), affectedTrackIds);
}

export function normalizeTrackOrder(snapshot: WorkingSnapshot, affectedTrackIds: string[]): void {
  snapshot.tracks = renumber(sortTracksByOrder(snapshot.tracks), affectedTrackIds);
}

export function sortTracksByOrder(tracks: readonly TrackRecord[]): TrackRecord[] {
  return tracks.toSorted((a, b) => a.orderIndex - b.orderIndex || collator.compare(a.id, b.id));
}

/** A track that only makes room keeps its version, so that edits under way on it still apply. */
function renumber(tracks: readonly TrackRecord[], affectedTrackIds: string[]): TrackRecord[] {
  return tracks.map((track, orderIndex) => {
    if (track.orderIndex === orderIndex) return track;
    appendUnique(affectedTrackIds, track.id);
    return { ...track, orderIndex };
  });
}
