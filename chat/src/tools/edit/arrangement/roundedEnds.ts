import {
  AUDIO_CLIP_BEAT_EPSILON,
  type ClipRecord,
  type ProjectTempo,
  secondsToAudioBeats,
  sliceWindow,
  withFittingFades,
} from "@corvane/project-ops";

/** Seconds are mostly written with three decimals. */
export const ROUNDING_SECONDS = 0.001;

/**
 * The length of a sound comes from its seconds, and the agent's numbers are rounded: clips that are to touch can overlap a
 * little, which the engine refuses. Gives what the earlier one keeps, or nothing where that isn't so.
 */
export function withoutRoundedEnd(
  clip: ClipRecord,
  next: ClipRecord,
  tempo: ProjectTempo,
): Partial<Pick<ClipRecord, "lengthBeats" | "audioState">> | undefined {
  const overlap = clip.startBeat + clip.lengthBeats - next.startBeat;
  const rounding = clip.audioState ? secondsToAudioBeats(ROUNDING_SECONDS, tempo) : AUDIO_CLIP_BEAT_EPSILON;
  if (clip.startBeat >= next.startBeat || overlap <= 0 || overlap > rounding) return undefined;
  const window = sliceWindow(clip, { startBeats: clip.startBeat, endBeats: next.startBeat }, tempo);
  if (!clip.audioState || !window.audioState) return { lengthBeats: window.lengthBeats };
  // Its fades stay: a cut would take that at the end away.
  const { sourceStartSeconds, sourceDurationSeconds } = window.audioState;
  return { audioState: withFittingFades({ ...clip.audioState, sourceStartSeconds, sourceDurationSeconds }) };
}

/** Where a new sound begins: right behind a clip that ends a rounding after the beat that the agent asks for. */
export function behindRoundedEnd(startBeat: number, onTrack: readonly ClipRecord[], tempo: ProjectTempo): number {
  const latest = startBeat + secondsToAudioBeats(ROUNDING_SECONDS, tempo);
  const ends = onTrack
    .filter((clip) => clip.startBeat < startBeat)
    .map((clip) => clip.startBeat + clip.lengthBeats)
    .filter((end) => end <= latest);
  return Math.max(startBeat, ...ends);
}
