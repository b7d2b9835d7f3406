// What the arrangement, the audio editor and the agent do to the stretch of its source that an audio clip plays. Each
// gives the operations: drags show their effect before they write it.

import {
  audioClipUpdateOps,
  type ClipRecord,
  type ClipWindow,
  clampAudioClipState,
  knownDuration,
  type OperationOf,
  type ProjectTempo,
  requireEditableAudioClip,
  sourceWindowEnd,
  trimAudioWindowEnd,
  trimAudioWindowStart,
} from "@corvane/project-ops";

type ClipUpdateOps = readonly OperationOf<"clip.update">[];

/** An edge of the source, whichever way the clip plays it. */
export type AudioTrimMode = "trim-left" | "trim-right";

/** Leaves so much of the source by moving the clip's left edge in the arrangement. */
export function trimAudioClipLeftOps(clip: ClipRecord, durationSeconds: number, tempo: ProjectTempo): ClipUpdateOps {
  requireEditableAudioClip(clip);
  const window = trimAudioWindowStart(clip, durationSeconds, tempo);
  return windowOps(clip, window, tempo).map((op) => ({ ...op, patch: { ...op.patch, startBeat: window.startBeat } }));
}

/** The same by moving its right edge. */
export function trimAudioClipRightOps(clip: ClipRecord, durationSeconds: number, tempo: ProjectTempo): ClipUpdateOps {
  requireEditableAudioClip(clip);
  return windowOps(clip, trimAudioWindowEnd(clip, durationSeconds, tempo), tempo);
}

export function trimAudioClipByDuration(
  clip: ClipRecord,
  edge: "start" | "end",
  deltaSeconds: number,
  tempo: ProjectTempo,
): ClipUpdateOps {
  if (!clip.audioState) return [];
  const durationSeconds = clampAudioClipState(clip.audioState, clip.asset).sourceDurationSeconds + deltaSeconds;
  return edge === "start"
    ? trimAudioClipLeftOps(clip, durationSeconds, tempo)
    : trimAudioClipRightOps(clip, durationSeconds, tempo);
}

/** Moves an edge of the source to this second. A clip that plays backwards begins with its source's end. */
export function trimAudioClipOps(
  clip: ClipRecord,
  mode: AudioTrimMode,
  sourceSeconds: number,
  tempo: ProjectTempo,
): ClipUpdateOps {
  if (!clip.audioState) return [];
  const state = clampAudioClipState(clip.audioState, clip.asset);
  const isSourceStart = mode === "trim-left";
  const durationSeconds = isSourceStart
    ? sourceWindowEnd(state) - sourceSeconds
    : sourceSeconds - state.sourceStartSeconds;
  return isSourceStart === state.reversed
    ? trimAudioClipRightOps(clip, durationSeconds, tempo)
    : trimAudioClipLeftOps(clip, durationSeconds, tempo);
}

export function nudgeAudioTrimEdge(
  clip: ClipRecord,
  mode: AudioTrimMode,
  deltaSeconds: number,
  tempo: ProjectTempo,
): ClipUpdateOps {
  if (!clip.audioState) return [];
  const state = clampAudioClipState(clip.audioState, clip.asset);
  const edge = mode === "trim-left" ? state.sourceStartSeconds : sourceWindowEnd(state);
  return trimAudioClipOps(clip, mode, edge + deltaSeconds, tempo);
}

export function setAudioSourceDurationOps(clip: ClipRecord, seconds: number, tempo: ProjectTempo): ClipUpdateOps {
  if (!clip.audioState) return [];
  const { sourceStartSeconds } = clampAudioClipState(clip.audioState, clip.asset);
  return trimAudioClipOps(clip, "trim-right", sourceStartSeconds + seconds, tempo);
}

/** Plays another stretch of the same length, in the same place of the arrangement. */
export function setAudioSourceStartOps(clip: ClipRecord, seconds: number, tempo: ProjectTempo): ClipUpdateOps {
  const { crossfadeToNext, ...state } = requireEditableAudioClip(clip);
  const assetSeconds = knownDuration(clip.asset) ?? sourceWindowEnd(state);
  const latestStart = Math.max(0, assetSeconds - state.sourceDurationSeconds);
  const sourceStartSeconds = Math.min(Math.max(0, seconds), latestStart);
  return audioClipUpdateOps(clip, { ...state, sourceStartSeconds }, tempo);
}

export function slipAudioSourceOps(clip: ClipRecord, deltaSeconds: number, tempo: ProjectTempo): ClipUpdateOps {
  if (!clip.audioState) return [];
  const { sourceStartSeconds } = clampAudioClipState(clip.audioState, clip.asset);
  return setAudioSourceStartOps(clip, sourceStartSeconds + deltaSeconds, tempo);
}

const windowOps = (clip: ClipRecord, { audioState }: ClipWindow, tempo: ProjectTempo) =>
  audioClipUpdateOps(clip, audioState!, tempo);
