// The three measures of an audio clip: what is played, what is drawn, and what its source would offer.

import {
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type AudioClipStateV1,
  audioBeatsToSeconds,
  type ClipRecord,
  clampAudioClipState,
  clampAudioGainDb,
  finiteOr,
  knownDuration,
  type ProjectTempo,
  secondsToAudioBeats,
  sourceWindowEnd,
} from "@corvane/project-ops";

const DEFAULT_SAMPLE_RATE = 48_000;

/** What the audio engine plays: whole frames of the source. */
export interface AudioClipTiming {
  readonly policy: "performed";
  readonly state: AudioClipStateV1;
  readonly startFrame: number;
  readonly endFrame: number;
  readonly frameCount: number;
  readonly startSeconds: number;
  readonly endSeconds: number;
  readonly durationSeconds: number;
  /** As the clip says, before it was rounded to frames. */
  readonly windowDurationSeconds: number;
  /** What the source has left on either side, in the direction of the timeline. */
  readonly handleBeforeSeconds: number;
  readonly handleAfterSeconds: number;
  readonly timelineStartSeconds: number;
  readonly timelineDurationSeconds: number;
  readonly lengthBeats: number;
  readonly endBeat: number;
}

export interface PlacedAudio {
  readonly audio: AudioClipStateV1;
  readonly startBeat: number;
  readonly tempo: ProjectTempo;
}

export function resolveAudioClipTiming({
  audio,
  asset,
  startBeat,
  tempo,
}: PlacedAudio & Pick<ClipRecord, "asset">): AudioClipTiming {
  const state = clampAudioClipState(audio, asset);
  const rate = Math.max(1, Math.floor(finiteOr(asset?.sampleRate, DEFAULT_SAMPLE_RATE)));
  const assetSeconds = knownDuration(asset);
  const assetFrames = assetSeconds ? Math.max(1, Math.floor(assetSeconds * rate)) : Number.POSITIVE_INFINITY;
  const startFrame = Math.min(Math.floor(state.sourceStartSeconds * rate), assetFrames - 1);
  const endFrame = Math.min(Math.max(startFrame + 1, Math.ceil(sourceWindowEnd(state) * rate)), assetFrames);

  const [startSeconds, endSeconds] = [startFrame / rate, endFrame / rate];
  const durationSeconds = (endFrame - startFrame) / rate;
  const tailSeconds = Math.max(endSeconds, assetSeconds ?? 0) - endSeconds;
  const lengthBeats = secondsToAudioBeats(durationSeconds, tempo);
  return {
    policy: "performed",
    state,
    startFrame,
    endFrame,
    frameCount: endFrame - startFrame,
    startSeconds,
    endSeconds,
    durationSeconds,
    windowDurationSeconds: state.sourceDurationSeconds,
    handleBeforeSeconds: state.reversed ? tailSeconds : startSeconds,
    handleAfterSeconds: state.reversed ? startSeconds : tailSeconds,
    timelineStartSeconds: audioBeatsToSeconds(startBeat, tempo),
    timelineDurationSeconds: durationSeconds,
    lengthBeats,
    endBeat: startBeat + lengthBeats,
  };
}

/** What the arrangement draws: the clip's window as it is. */
export interface VisibleAudioWindow {
  readonly policy: "visible";
  readonly startSeconds: number;
  readonly durationSeconds: number;
  readonly reversed: boolean;
}

export const visibleAudioWindow = ({ audio }: Pick<PlacedAudio, "audio">): VisibleAudioWindow => ({
  policy: "visible",
  startSeconds: audio.sourceStartSeconds,
  durationSeconds: audio.sourceDurationSeconds,
  reversed: audio.reversed,
});

/** What the clip editor measures against: how far the window could move and grow within its source. */
export interface AudioSourceWindowMetrics {
  readonly policy: "source";
  readonly assetDurationSeconds: number;
  readonly startSeconds: number;
  readonly durationSeconds: number;
  readonly endSeconds: number;
  readonly centerSeconds: number;
  readonly latestStartSeconds: number;
  readonly longestDurationSeconds: number;
}

export function audioSourceWindowMetrics(
  state: AudioClipStateV1,
  assetDurationSeconds: number = sourceWindowEnd(state),
): AudioSourceWindowMetrics {
  const { sourceStartSeconds: startSeconds, sourceDurationSeconds: durationSeconds } = state;
  const endSeconds = sourceWindowEnd(state);
  const reach = Math.max(assetDurationSeconds, endSeconds);
  return {
    policy: "source",
    assetDurationSeconds,
    startSeconds,
    durationSeconds,
    endSeconds,
    centerSeconds: startSeconds + durationSeconds / 2,
    latestStartSeconds: Math.max(0, reach - durationSeconds),
    longestDurationSeconds: reach - startSeconds,
  };
}

/** Whether the right clip goes on exactly where the left one ends, in time and in the source, as after a split. */
export function areAudioWindowsContiguous(left: AudioClipTiming, right: AudioClipTiming): boolean {
  if (!isSameTime(left.timelineStartSeconds + left.windowDurationSeconds, right.timelineStartSeconds)) return false;
  return left.state.reversed
    ? isSameTime(left.state.sourceStartSeconds, sourceWindowEnd(right.state))
    : isSameTime(sourceWindowEnd(left.state), right.state.sourceStartSeconds);
}

const isSameTime = (one: number, other: number): boolean => Math.abs(one - other) <= AUDIO_CLIP_TIME_EPSILON_SECONDS;

/** The second of the source that sounds at a beat; null outside the clip. */
export function sourceSecondsAtBeat({ audio, startBeat, tempo }: PlacedAudio, beat: number): number | null {
  if (!Number.isFinite(beat) || beat < startBeat) return null;
  const offset = audioBeatsToSeconds(beat - startBeat, tempo);
  // From beats to seconds and back, the clip's own end may come out a little later.
  if (offset > audio.sourceDurationSeconds + AUDIO_CLIP_TIME_EPSILON_SECONDS) return null;
  const heard = Math.min(offset, audio.sourceDurationSeconds);
  return audio.reversed ? sourceWindowEnd(audio) - heard : audio.sourceStartSeconds + heard;
}

/** The smallest piece that a split may leave. */
export const minimumAudioClipBeats = (tempo: ProjectTempo): number =>
  secondsToAudioBeats(AUDIO_CLIP_TIME_EPSILON_SECONDS, tempo);

export const audioGainLinear = (gainDb: number): number => 10 ** (clampAudioGainDb(gainDb) / 20);
