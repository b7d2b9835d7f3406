// An audio clip keeps its seconds, whatever happens on the timeline: its length there follows the tempo, and its
// crossfade lasts as long as the neighbour that it leads to stays where it is.
import {
  AUDIO_CLIP_BEAT_EPSILON,
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  cloneAudioStateWithoutCrossfade,
} from "./audioClipState.ts";
import { audioSourceHandles, type SourceClip } from "./audioSourceWindow.ts";
import { audioWindowLengthBeats, type ProjectTempo } from "./audioTime.ts";
import { nextEntityVersion } from "./clocks.ts";
import type { ClipRecord } from "./records.ts";
import type { WorkingSnapshot } from "./workingSnapshot.ts";

/** The clip itself when the tempo doesn't change it. */
export function retimeAudioClipToTempo(clip: ClipRecord, tempo: ProjectTempo): ClipRecord {
  if (!clip.audioState) return clip;
  const lengthBeats = audioWindowLengthBeats(clip.audioState, tempo);
  if (Math.abs(lengthBeats - clip.lengthBeats) <= AUDIO_CLIP_BEAT_EPSILON) return clip;
  return { ...clip, lengthBeats, contentOffsetBeats: 0, version: nextEntityVersion(clip.version) };
}

/** Takes away the crossfades that no longer lead into the next clip. Gives the ids of the clips that lost theirs. */
export function reconcileAudioCrossfades(snapshot: WorkingSnapshot): string[] {
  const audioClips = snapshot.clips.filter(({ audioState }) => audioState);
  // Most batches end here: this runs after every one.
  if (!audioClips.some(hasCrossfade)) return [];

  const clipsByTrack = Map.groupBy(audioClips, ({ trackId }) => trackId);
  const broken = snapshot.tracks
    .map(({ id }) => (clipsByTrack.get(id) ?? []).sort(byPlace))
    .flatMap((clips) =>
      clips.filter(
        (clip, index) => hasCrossfade(clip) && !isValidAudioCrossfade(clip, clips[index + 1], snapshot.project.tempo),
      ),
    );
  if (broken.length === 0) return [];

  const brokenClips = new Set(broken);
  snapshot.clips = snapshot.clips.map((clip) => (brokenClips.has(clip) ? withoutCrossfade(clip) : clip));
  return broken.map(({ id }) => id);
}

function hasCrossfade({ audioState }: ClipRecord): boolean {
  return Boolean(audioState?.crossfadeToNext);
}

function byPlace(a: ClipRecord, b: ClipRecord): number {
  return a.startBeat - b.startBeat || (a.id < b.id ? -1 : 1);
}

function withoutCrossfade(clip: ClipRecord): ClipRecord {
  const audioState = cloneAudioStateWithoutCrossfade(clip.audioState);
  return { ...clip, audioState, version: nextEntityVersion(clip.version) };
}

type PlacedAudioClip = Pick<ClipRecord, "trackId" | "startBeat" | "audioState">;

export function isValidAudioCrossfade(
  left: PlacedAudioClip & SourceClip,
  right: (PlacedAudioClip & SourceClip & Pick<ClipRecord, "id">) | null | undefined,
  tempo: ProjectTempo,
): boolean {
  const crossfade = left.audioState?.crossfadeToNext;
  return (
    crossfade !== undefined &&
    right?.id === crossfade.nextClipId &&
    areAudioClipsAdjacent(left, right, tempo) &&
    crossfade.durationSeconds <= maximumCenteredCrossfadeSeconds(left, right) + AUDIO_CLIP_TIME_EPSILON_SECONDS
  );
}

export function areAudioClipsAdjacent(left: PlacedAudioClip, right: PlacedAudioClip, tempo: ProjectTempo): boolean {
  if (left.trackId !== right.trackId || !left.audioState || !right.audioState) return false;
  const end = left.startBeat + audioWindowLengthBeats(left.audioState, tempo);
  return Math.abs(end - right.startBeat) <= AUDIO_CLIP_BEAT_EPSILON;
}

/** Half of a crossfade sounds on each side of the boundary, from what the other clip hides there. */
export function maximumCenteredCrossfadeSeconds(left: SourceClip, right: SourceClip): number {
  if (!left.audioState || !left.asset || !right.audioState || !right.asset) return 0;
  const half = Math.min(
    audioSourceHandles(left).afterSeconds,
    audioSourceHandles(right).beforeSeconds,
    left.audioState.sourceDurationSeconds,
    right.audioState.sourceDurationSeconds,
  );
  return Math.max(0, 2 * half);
}
