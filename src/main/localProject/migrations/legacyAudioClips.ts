// Before version 14 of the database, a clip said in beats which part of its recording it plays: `contentOffsetBeats` was
// where that part begins, `lengthBeats` how long it is. Since then it says so in seconds, in its audio state.
import {
  AUDIO_CLIP_BEAT_EPSILON,
  type AudioClipStateV1,
  audioWindowLengthBeats,
  type ClipRecord,
  clampAudioClipState,
  type EngineProjectSnapshot,
  migrateLegacyAudioClipState,
  type ProjectTempo,
  type TrackRecord,
} from "@corvane/project-ops";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import { type AssetDurations, assetWithCatalogMetadata } from "./assetDurations.ts";
import { validateMigratedAudioSnapshot } from "./validateMigratedAudioSnapshot.ts";

/** Fails on a project that can't be brought into the present form. */
export function migrateLegacyAudioSnapshot(
  snapshot: EngineProjectSnapshot,
  durations: AssetDurations,
): EngineProjectSnapshot {
  const migrated = {
    ...snapshot,
    tracks: snapshot.tracks.map(withLaterFields),
    clips: snapshot.clips.map((clip) => migrateLegacyClipRecord(clip, snapshot.project.tempo, durations)),
  };
  validateMigratedAudioSnapshot(migrated);
  return migrated;
}

/** The oldest tracks lack what every track has now. Without an order, the first change of it would shuffle them. */
function withLaterFields(track: OldestTrack, orderIndex: number): TrackRecord {
  return { orderIndex, recordArmed: false, monitorEnabled: false, ...track };
}

type LaterField = "orderIndex" | "recordArmed" | "monitorEnabled";
type OldestTrack = Omit<TrackRecord, LaterField> & Partial<Pick<TrackRecord, LaterField>>;

export function migrateLegacyClipRecord(clip: ClipRecord, tempo: ProjectTempo, durations: AssetDurations): ClipRecord {
  if (!clip.asset) {
    if (clip.audioState) throw new Error(`Clip "${clip.id}" has audioState without an asset`);
    return clip;
  }
  const asset = assetWithCatalogMetadata(clip.asset, durations);
  const audioState = clip.audioState
    ? clampAudioClipState(clip.audioState, asset)
    : audioStateOfBeats({ ...clip, asset }, tempo);
  return { ...clip, asset, ...audioWindow(audioState, tempo) };
}

type LegacyWindow = Pick<ClipRecord, "contentOffsetBeats" | "lengthBeats"> & { readonly asset: ProjectAssetReference };

export function audioStateOfBeats(window: LegacyWindow, tempo: ProjectTempo): AudioClipStateV1 {
  // There is always a state where there is an asset.
  return withinBeats(migrateLegacyAudioClipState(window, tempo)!, window.lengthBeats, tempo);
}

/**
 * Made into seconds and back, a length in beats may have grown by a rounding. A clip that touches the next one would then
 * overlap it, and edits of either would be refused.
 */
export function withinBeats(state: AudioClipStateV1, lengthBeats: number, tempo: ProjectTempo): AudioClipStateV1 {
  const excess = audioWindowLengthBeats(state, tempo) - lengthBeats;
  if (excess <= 0 || excess > AUDIO_CLIP_BEAT_EPSILON) return state;
  const sourceDurationSeconds = state.sourceDurationSeconds * (1 - 4 * Number.EPSILON);
  return {
    ...state,
    sourceDurationSeconds,
    fadeInSeconds: Math.min(state.fadeInSeconds, sourceDurationSeconds),
    fadeOutSeconds: Math.min(state.fadeOutSeconds, sourceDurationSeconds),
  };
}

/** The fields of a clip that follow from its audio state, with the state. */
export function audioWindow(audioState: AudioClipStateV1, tempo: ProjectTempo) {
  return { contentOffsetBeats: 0, lengthBeats: audioWindowLengthBeats(audioState, tempo), audioState };
}
