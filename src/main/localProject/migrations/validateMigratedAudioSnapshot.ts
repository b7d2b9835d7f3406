/*
 * Checks a snapshot in two passes and throws at the first breach, changing nothing. Each clip is
 * first held against its own track and the tempo; then the clips of each track are put in order to
 * check crossfades between neighbors. The second pass goes by tracks and would skip a clip without
 * one, so the first has to precede it.
 */
import {
  AUDIO_CLIP_BEAT_EPSILON,
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  audioClipStateV1Schema,
  audioWindowLengthBeats,
  type ClipRecord,
  type EngineProjectSnapshot,
  isValidAudioCrossfade,
  knownDuration,
  type ProjectTempo,
  sourceWindowEnd,
  type TrackRecord,
} from "@corvane/project-ops";

/** Fails on the first clip that isn't as the engine would have made it. */
export function validateMigratedAudioSnapshot({ project, tracks, clips }: EngineProjectSnapshot): void {
  const tracksById = new Map(tracks.map((track) => [track.id, track]));
  for (const clip of clips) assertClipFits(clip, tracksById.get(clip.trackId), project.tempo);

  const clipsByTrack = Map.groupBy(clips, ({ trackId }) => trackId);
  for (const { id } of tracks) {
    // Equal starts are ordered by id, so the neighbor doesn't depend on the order in the snapshot.
    const inOrder = (clipsByTrack.get(id) ?? []).toSorted(
      (a, b) => a.startBeat - b.startBeat || (a.id < b.id ? -1 : 1),
    );
    for (const [index, clip] of inOrder.entries()) {
      // The last clip has no neighbor, so a crossfade on it is refused.
      if (!clip.audioState?.crossfadeToNext || isValidAudioCrossfade(clip, inOrder[index + 1], project.tempo)) continue;
      throw new Error(`Audio clip "${clip.id}" has an invalid neighboring crossfade`);
    }
  }
}

function assertClipFits(clip: ClipRecord, track: TrackRecord | undefined, tempo: ProjectTempo): void {
  const { id, asset, audioState } = clip;
  if (!track) throw new Error(`Clip "${id}" references a missing track`);
  if (track.trackKind !== "audio") {
    if (asset || audioState) throw new Error(`MIDI clip "${id}" cannot carry an asset or audioState`);
    return;
  }
  if (!asset || !audioState) throw new Error(`Audio clip "${id}" requires an asset and audioState`);
  audioClipStateV1Schema.parse(audioState);
  if (clip.contentOffsetBeats !== 0) throw new Error(`Audio clip "${id}" must have zero contentOffsetBeats`);
  // The length in beats follows from the window and the tempo: 4 seconds at 120 make 8 beats, so a
  // stored 7 is refused.
  if (Math.abs(audioWindowLengthBeats(audioState, tempo) - clip.lengthBeats) > AUDIO_CLIP_BEAT_EPSILON) {
    throw new Error(`Audio clip "${id}" has a stale lengthBeats projection`);
  }
  // With an unknown duration no window is too long.
  const duration = knownDuration(asset) ?? Number.POSITIVE_INFINITY;
  if (sourceWindowEnd(audioState) > duration + AUDIO_CLIP_TIME_EPSILON_SECONDS) {
    throw new Error(`Audio clip "${id}" exceeds its asset duration`);
  }
}
