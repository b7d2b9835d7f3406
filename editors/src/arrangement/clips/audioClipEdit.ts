import {
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type ClipRecord,
  type OperationOf,
  type ProjectOperation,
} from "@corvane/project-ops";

type ClipPatch = OperationOf<"clip.update">["patch"];

/** What one edit of an audio clip changes; `version` is the one that it expects. */
export interface ClipEditFields
  extends Partial<Pick<ClipRecord, "version" | "startBeat" | "lengthBeats" | "trackId" | "contentOffsetBeats">> {
  readonly audioState?: ClipPatch["audioState"];
}

/** The panels of an audio clip build their edits as project operations. Each is one change of that very clip. */
export function validateAudioClipEdit(clipId: string, operations: readonly ProjectOperation[]): ClipEditFields {
  const [operation, ...others] = operations;
  if (!operation || others.length > 0) {
    throw new Error("Audio clip panel edits require exactly one clip update operation");
  }
  if (operation.type !== "clip.update" || operation.clipId !== clipId) {
    throw new Error("Audio clip panel edit did not target the selected clip");
  }
  const { expectedVersion: version, startBeat, lengthBeats, trackId, contentOffsetBeats, audioState } = operation.patch;
  const fields = { version, startBeat, lengthBeats, trackId, contentOffsetBeats, audioState };
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}

type AudioState = ClipEditFields["audioState"];

/** Whether both play the same part of their source, the same way round. */
export function isSameStretch(one: AudioState, other: AudioState): boolean {
  if (!one || !other) return false;
  const isNear = (seconds: number) => Math.abs(seconds) <= AUDIO_CLIP_TIME_EPSILON_SECONDS;
  return (
    isNear(one.sourceStartSeconds - other.sourceStartSeconds) &&
    isNear(one.sourceDurationSeconds - other.sourceDurationSeconds) &&
    one.reversed === other.reversed
  );
}

/** An edge, or the sound, that can go no further leaves the clip as it is, with the crossfade that its move would end. */
export function unlessAtLimit(clip: ClipRecord, move: readonly ProjectOperation[]): readonly ProjectOperation[] {
  const { audioState } = validateAudioClipEdit(clip.id, move);
  return isSameStretch(clip.audioState, audioState) ? [{ type: "clip.update", clipId: clip.id, patch: {} }] : move;
}

export type AudioClipPreview = Pick<ClipRecord, "startBeat" | "lengthBeats"> & {
  readonly audioState: NonNullable<ClipRecord["audioState"]>;
};

/** How the clip will be, for as long as a handle of it is dragged. */
export function buildAudioClipEditPreview(clip: ClipRecord, operations: readonly ProjectOperation[]): AudioClipPreview {
  if (!clip.audioState) throw new Error("Audio clip preview requires audio state");
  const {
    startBeat = clip.startBeat,
    lengthBeats = clip.lengthBeats,
    audioState,
  } = validateAudioClipEdit(clip.id, operations);
  return { startBeat, lengthBeats, audioState: audioState ?? clip.audioState };
}
