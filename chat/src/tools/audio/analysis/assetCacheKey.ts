/*
 * Builds a cache key that names frames of the recording instead of beats of the project, so the
 * same sound is found again wherever the clip sits. It gives none for a track or a mix, nor for a
 * range that leaves the clip or its region.
 */
import type { AudioAnalysisCacheKey } from "@corvane/agent";
import { AUDIO_EVIDENCE_SCHEMA_ID } from "@corvane/agent-contracts";
import type { PlaybackClipRecord } from "@corvane/playback/plans";
import { type CapturedAudio, clipOf } from "./captureAudioTarget.ts";

/**
 * The stretch of a recording that is measured. None when the clip changes how the recording sounds: its measurements then
 * aren't the recording's, and would be taken for them when the clip has changed again.
 */
export function assetCacheKey({ project, target, range }: CapturedAudio): AudioAnalysisCacheKey | undefined {
  const clip = clipOf(project, target);
  const region = clip?.assetRegion;
  if (!clip || !region || !playsAsRecorded(clip, project.clipsByTrack[clip.trackId]!)) return undefined;
  if (range.startBeat < clip.startBeat || range.endBeat > clip.startBeat + clip.lengthBeats) return undefined;

  const { contentHash, sampleRate } = region;
  // At 120 BPM a clip on beat 4 starts at 2 s, so a range from 3 s skips 1 s, which is 48000
  // frames at 48 kHz.
  const skippedSeconds = Math.max(0, range.startSeconds - (clip.startBeat * 60) / project.tempoBpm);
  const sourceStartFrame = region.sourceStartFrame + Math.floor(skippedSeconds * sampleRate);
  const endFrame = sourceStartFrame + Math.ceil((range.endSeconds - range.startSeconds) * sampleRate);
  // Flooring the start and ceiling the length can miss the region's end by one frame, so such an
  // end is snapped to it. Otherwise a whole clip could be refused for rounding.
  const sourceEndFrame = Math.abs(endFrame - region.sourceEndFrame) <= 1 ? region.sourceEndFrame : endFrame;
  if (sourceEndFrame > region.sourceEndFrame) return undefined;
  return {
    contentHash,
    sourceStartFrame,
    sourceEndFrame,
    evidenceProfile: "content",
    analyzerVersion: AUDIO_EVIDENCE_SCHEMA_ID,
  };
}

function playsAsRecorded({ clipId, audioState }: PlaybackClipRecord, neighbours: readonly PlaybackClipRecord[]) {
  // A crossfade is stored on the earlier clip alone, so the later one has to search its track for
  // a clip that names it.
  const isFadedInto = neighbours.some((clip) => clip.audioState?.crossfadeToNext?.nextClipId === clipId);
  if (!audioState) return !isFadedInto;
  const { gainDb, reversed, fadeInSeconds, fadeOutSeconds, crossfadeToNext } = audioState;
  return !(isFadedInto || gainDb || reversed || fadeInSeconds || fadeOutSeconds || crossfadeToNext);
}
