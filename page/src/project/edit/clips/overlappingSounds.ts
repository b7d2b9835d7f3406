// A faster tempo lays sounds over one another that touched before. The store takes no new place on another clip, so they
// have to get out of each other's way when one of them is changed.

import {
  AUDIO_CLIP_BEAT_EPSILON,
  type ClipRecord,
  clipsOverlap,
  type EntityVersion,
  type ProjectOperation,
  sliceWindow,
} from "@corvane/project-ops";
import { activeTempo, trackClips } from "./clipEditContext.ts";
import { endOfClips } from "./cursorPlace.ts";

export const isShortenedSound = (next: ClipRecord, { trackId, startBeat, lengthBeats }: ClipRecord): boolean =>
  Boolean(next.audioState) &&
  next.trackId === trackId &&
  next.lengthBeats < lengthBeats - AUDIO_CLIP_BEAT_EPSILON &&
  next.startBeat >= startBeat - AUDIO_CLIP_BEAT_EPSILON &&
  next.startBeat + next.lengthBeats <= startBeat + lengthBeats + AUDIO_CLIP_BEAT_EPSILON;

/** One that is made shorter gives way to what it lies on, and doesn't cut that. */
export function endBeforeCovered(clip: ClipRecord): ClipRecord {
  const { id, trackId, startBeat, lengthBeats } = clip;
  const coveredStarts = trackClips(trackId)
    .filter((other) => other.id !== id && other.startBeat > startBeat && other.startBeat < startBeat + lengthBeats)
    .map((other) => other.startBeat);
  if (coveredStarts.length === 0) return clip;
  const range = { startBeats: startBeat, endBeats: Math.min(...coveredStarts) };
  return { ...clip, ...sliceWindow(clip, range, activeTempo()) };
}

export const liesOnOthers = ({ id, trackId, startBeat, lengthBeats }: ClipRecord): boolean =>
  trackClips(trackId).some(
    (other) => other.id !== id && clipsOverlap(startBeat, lengthBeats, other.startBeat, other.lengthBeats),
  );

/** While the clip lies on the others, these can't be cut. */
export const stepAsideOp = ({ id, trackId }: ClipRecord, expectedVersion: EntityVersion): ProjectOperation => ({
  type: "clip.update",
  clipId: id,
  patch: { expectedVersion, startBeat: endOfClips(trackClips(trackId)) },
});
