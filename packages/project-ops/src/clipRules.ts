// What every clip of a project keeps to, whichever operation made it so.
import { clipsOnTrack } from "./clipsOnTrack.ts";
import { ProjectOpError } from "./errors.ts";
import type { ClipRecord, EngineProjectSnapshot, TrackRecord } from "./records.ts";
import { isAudioTrack } from "./trackKind.ts";
import { findTrack } from "./workingSnapshot.ts";

/**
 * Also what applyClipSplit asks of each piece without audio state.
 */
export const MIN_CLIP_LENGTH_BEATS = 0.25;

export function clampLengthBeats(lengthBeats: number): number {
  return Math.max(MIN_CLIP_LENGTH_BEATS, lengthBeats);
}

/** Exact, without any tolerance: a clip may begin where another ends. */
export function clipsOverlap(aStart: number, aLength: number, bStart: number, bLength: number): boolean {
  // For a clip from beat 4 to 8, one starting at 8 fails the first test, as 8 < 8 is false, and
  // the two only touch. One starting at 7.5 passes both and overlaps.
  return bStart < aStart + aLength && bStart + bLength > aStart;
}

export function assertClipHasRoom(
  snapshot: EngineProjectSnapshot,
  clip: Pick<ClipRecord, "id" | "trackId" | "startBeat" | "lengthBeats">,
): void {
  const { startBeat, lengthBeats } = clip;
  // The index may hand over a few clips that don't reach into the span, so each is tested exactly.
  // The clip's own id is passed over, or a clip could never be moved by less than its length.
  const other = clipsOnTrack(snapshot, clip.trackId)
    .around(startBeat, lengthBeats)
    .find((each) => each.id !== clip.id && clipsOverlap(startBeat, lengthBeats, each.startBeat, each.lengthBeats));
  if (!other) return;
  const track = findTrack(snapshot, clip.trackId)?.name;
  const span = `from beat ${other.startBeat} to ${other.startBeat + other.lengthBeats}`;
  const detail = `In the way is "${other.name}" on track "${track}", ${span}.`;
  throw new ProjectOpError("Clip overlaps an existing clip on this track.", "P0001", undefined, detail);
}

export function assertClipMatchesTrackKind(
  track: Pick<TrackRecord, "trackKind">,
  { ravoscript, asset, audioState }: Pick<ClipRecord, "ravoscript" | "asset" | "audioState">,
): void {
  // Gives the text of the first broken rule, or something falsy when all are kept. An audio
  // track's clip that lacks an asset and also has text hears only about the asset.
  const fault = !isAudioTrack(track)
    ? (asset || audioState) && "MIDI track clips cannot have an asset or audioState"
    : !asset || !audioState
      ? "Audio track clips require an asset and audioState"
      : ravoscript !== "" && "Audio track clips must have empty ravoscript";
  if (fault) throw new ProjectOpError(fault, "P0001");
}

export function assertCompatibleTrackKinds(
  source: Pick<TrackRecord, "trackKind">,
  target: Pick<TrackRecord, "trackKind">,
): void {
  // Only audio or not audio counts.
  if (isAudioTrack(source) === isAudioTrack(target)) return;
  throw new ProjectOpError("Cannot transfer clips across track kinds", "P0001");
}
