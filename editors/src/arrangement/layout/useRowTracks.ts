import type { TrackRecord } from "@corvane/project-ops";
import { useCallback, useState } from "react";

/**
 * A row's track, the same record for as long as nothing but its place changes. That is what happens to all tracks below one
 * that comes or goes, and their rows then needn't be rendered anew.
 */
export function useRowTracks(tracks: ReadonlyMap<string, TrackRecord>): (trackId: string) => TrackRecord {
  const [shown] = useState(() => new Map<string, TrackRecord>());
  return useCallback(
    (trackId) => {
      const track = tracks.get(trackId)!;
      const known = shown.get(trackId);
      if (known && isSameButPlace(known, track)) return known;
      shown.set(trackId, track);
      return track;
    },
    [tracks, shown],
  );
}

function isSameButPlace(one: TrackRecord, other: TrackRecord): boolean {
  const fields = Object.keys({ ...one, ...other }) as (keyof TrackRecord)[];
  return one === other || fields.every((field) => field === "orderIndex" || one[field] === other[field]);
}
