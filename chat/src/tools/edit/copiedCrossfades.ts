import {
  areAudioClipsAdjacent,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type OperationOf,
  type ProjectOperation,
} from "@corvane/project-ops";

export interface ClipCopy {
  readonly id: string;
  readonly source: ClipRecord;
}

/** The copies that an operation makes, with their clips as they are by then. */
export function clipCopiesOf(operation: ProjectOperation, state: EngineProjectSnapshot): readonly ClipCopy[] {
  const ids =
    operation.type === "clip.duplicate"
      ? { [operation.sourceClipId]: operation.newClipId }
      : operation.type === "track.duplicate"
        ? operation.clipIds
        : {};
  return Object.entries(ids).flatMap(([sourceId, id]) => {
    const source = findClip(state, sourceId);
    return source ? [{ id, source }] : [];
  });
}

/** Clips are copied without their crossfades. Those between clips that were copied together are set on the copies. */
export function copiedCrossfades(
  copies: readonly ClipCopy[],
  state: EngineProjectSnapshot,
): readonly OperationOf<"clip.update">[] {
  return copies.flatMap(({ id: clipId, source }) => {
    const crossfade = source.audioState?.crossfadeToNext;
    const copy = crossfade && findClip(state, clipId);
    if (!copy?.audioState || copy.audioState.crossfadeToNext) return [];
    const next = copies.find((other) => {
      const clip = other.source.id === crossfade?.nextClipId && findClip(state, other.id);
      return clip && areAudioClipsAdjacent(copy, clip, state.project.tempo);
    });
    if (!next) return [];
    const audioState = { ...copy.audioState, crossfadeToNext: { ...crossfade!, nextClipId: next.id } };
    return [{ type: "clip.update", clipId, patch: { audioState } }];
  });
}
