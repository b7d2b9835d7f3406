import type { TrackKind, TrackRecord } from "./records.ts";

/** A track without a kind is a MIDI track. */
export function isAudioTrack({ trackKind }: Pick<TrackRecord, "trackKind">): boolean {
  return trackKind === "audio";
}

/** A track's kind is fixed for its life. */
export function resolveTrackKind(value: TrackKind | undefined, current: TrackKind | undefined): TrackKind {
  return value || current || "midi";
}
