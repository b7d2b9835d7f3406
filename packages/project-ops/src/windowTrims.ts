// What dragging an edge of a clip does to its window.
import { AUDIO_CLIP_TIME_EPSILON_SECONDS, type AudioClipStateV1, sourceWindowEnd } from "./audioClipState.ts";
import { audioSourceHandles, clampAudioClipState, type SourceClip } from "./audioSourceWindow.ts";
import {
  audioBeatsToSeconds,
  audioWindowLengthBeats,
  finiteOr,
  type ProjectTempo,
  secondsToAudioBeats,
} from "./audioTime.ts";
import { type ClipWindow, shrinkUntil, type WindowedClip } from "./windowEdits.ts";

type TrimmedClip = WindowedClip & SourceClip;

interface TrimOptions {
  readonly minimumLengthBeats: number;
  /** To the grid. */
  readonly snapBeat?: (beat: number) => number;
}

/** The end stays. The start goes as far back as the clip hides content there. */
export function trimClipStartToBeat(
  clip: TrimmedClip,
  beat: number,
  tempo: ProjectTempo,
  { minimumLengthBeats, snapBeat = unsnapped }: TrimOptions,
): ClipWindow {
  const endBeat = clip.startBeat + clip.lengthBeats;
  const hiddenBeats = clip.audioState
    ? secondsToAudioBeats(audioSourceHandles(clip).beforeSeconds, tempo)
    : clip.contentOffsetBeats;
  const earliest = Math.max(0, clip.startBeat - hiddenBeats);
  // Also after snapping, which may lead past the clip's end. A clip that is shorter than the minimum can only grow by
  // what it hides: otherwise its notes would move.
  const withinReach = (place: number) => Math.max(earliest, Math.min(endBeat - minimumLengthBeats, place));
  const startBeat = withinReach(snapBeat(withinReach(beat)));
  if (clip.audioState) return trimAudioWindowStart(clip, audioBeatsToSeconds(endBeat - startBeat, tempo), tempo);

  const contentOffsetBeats = Math.max(0, clip.contentOffsetBeats + startBeat - clip.startBeat);
  return { startBeat, lengthBeats: endBeat - startBeat, contentOffsetBeats, audioState: null };
}

/** The start stays. A MIDI clip may go on after its last note, an audio clip ends with its source. */
export function trimClipEndToBeat(
  clip: TrimmedClip,
  beat: number,
  tempo: ProjectTempo,
  { minimumLengthBeats, snapBeat = unsnapped }: TrimOptions,
): ClipWindow {
  const { startBeat, contentOffsetBeats } = clip;
  const endBeat = snapBeat(Math.max(startBeat + minimumLengthBeats, beat));
  const lengthBeats = Math.max(minimumLengthBeats, endBeat - startBeat);
  if (clip.audioState) return trimAudioWindowEnd(clip, audioBeatsToSeconds(lengthBeats, tempo), tempo);
  return { startBeat, lengthBeats, contentOffsetBeats, audioState: null };
}

function unsnapped(beat: number): number {
  return beat;
}

/** Gives the clip a new source duration at its start: its end stays, and it doesn't begin before beat 0. */
export function trimAudioWindowStart(clip: TrimmedClip, durationSeconds: number, tempo: ProjectTempo): ClipWindow {
  const { crossfadeToNext, ...state } = requireAudioState(clip);
  const extensible = Math.min(audioSourceHandles(clip).beforeSeconds, audioBeatsToSeconds(clip.startBeat, tempo));
  const wanted = newDuration(state, durationSeconds, extensible);
  const removed = state.sourceDurationSeconds - wanted;
  const startBeat = Math.max(0, clip.startBeat + Math.sign(removed) * secondsToAudioBeats(Math.abs(removed), tempo));

  // Rounding must not carry the end into the next clip.
  const endBeat = clip.startBeat + audioWindowLengthBeats(state, tempo);
  const sourceDurationSeconds = shrinkUntil(
    wanted,
    (seconds) => startBeat + secondsToAudioBeats(seconds, tempo) <= endBeat,
    audioBeatsToSeconds(endBeat - startBeat, tempo),
  );
  const sourceStartSeconds = state.reversed ? state.sourceStartSeconds : state.sourceStartSeconds + removed;
  return audioWindow(clip, startBeat, { ...state, sourceStartSeconds, sourceDurationSeconds }, tempo);
}

/** The same at its end: its start stays. */
export function trimAudioWindowEnd(clip: TrimmedClip, durationSeconds: number, tempo: ProjectTempo): ClipWindow {
  const { crossfadeToNext, ...state } = requireAudioState(clip);
  const sourceDurationSeconds = newDuration(state, durationSeconds, audioSourceHandles(clip).afterSeconds);
  const sourceStartSeconds = state.reversed ? sourceWindowEnd(state) - sourceDurationSeconds : state.sourceStartSeconds;
  return audioWindow(clip, clip.startBeat, { ...state, sourceStartSeconds, sourceDurationSeconds }, tempo);
}

function requireAudioState({ audioState, asset }: TrimmedClip): AudioClipStateV1 {
  if (!audioState) throw new Error("An audio window edit requires an audio clip");
  return clampAudioClipState(audioState, asset);
}

function newDuration({ sourceDurationSeconds }: AudioClipStateV1, wanted: number, extensible: number): number {
  const duration = Math.max(AUDIO_CLIP_TIME_EPSILON_SECONDS, finiteOr(wanted, sourceDurationSeconds));
  return Math.min(sourceDurationSeconds + extensible, duration);
}

function audioWindow({ asset }: SourceClip, startBeat: number, state: AudioClipStateV1, tempo: ProjectTempo) {
  const audioState = clampAudioClipState(state, asset);
  return { startBeat, lengthBeats: audioWindowLengthBeats(audioState, tempo), contentOffsetBeats: 0, audioState };
}
