// Audio is held in seconds and placed in beats: these conversions are the only ones, so that two clips that touch by
// one of them touch by all.
import { type AudioClipStateV1, DEFAULT_AUDIO_PROJECT_TEMPO } from "./audioClipState.ts";

export type ProjectTempo = number | null | undefined;

export function secondsToAudioBeats(seconds: number, tempo: ProjectTempo): number {
  return (atLeastZero(seconds) * normalizeAudioProjectTempo(tempo)) / 60;
}

export function audioBeatsToSeconds(beats: number, tempo: ProjectTempo): number {
  return (atLeastZero(beats) * 60) / normalizeAudioProjectTempo(tempo);
}

/** How long the clip is on the timeline. */
export function audioWindowLengthBeats(
  state: Pick<AudioClipStateV1, "sourceDurationSeconds">,
  tempo: ProjectTempo,
): number {
  return secondsToAudioBeats(state.sourceDurationSeconds, tempo);
}

export function normalizeAudioProjectTempo(tempo: ProjectTempo): number {
  const given = finiteOr(tempo, 0);
  return given > 0 ? given : DEFAULT_AUDIO_PROJECT_TEMPO;
}

export function finiteOr<Fallback>(value: number | null | undefined, fallback: Fallback): number | Fallback {
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}

function atLeastZero(value: number): number {
  return Math.max(0, finiteOr(value, 0));
}
