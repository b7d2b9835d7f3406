import type { ClipRecord, OperationOf, ProjectOperation } from "@corvane/project-ops";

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
