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

/**
 * Clips are copied without their crossfades: those between clips that were copied together are set on the copies. The copies
 * are given in the order in which they were made, since some may be copies of others.
 */
export function copiedCrossfades(
  copies: readonly ClipCopy[],
  state: EngineProjectSnapshot,
): readonly OperationOf<"clip.update">[] {
  const copied = new Map<string, NonNullable<ClipRecord["audioState"]>["crossfadeToNext"]>();
  return copies.flatMap(({ id: clipId, source }) => {
    const crossfade = source.audioState?.crossfadeToNext ?? copied.get(source.id);
    const copy = crossfade && findClip(state, clipId);
    if (!copy?.audioState || copy.audioState.crossfadeToNext) return [];
    const next = copies.find((other) => {
      const clip = other.source.id === crossfade?.nextClipId && findClip(state, other.id);
      return clip && areAudioClipsAdjacent(copy, clip, state.project.tempo);
    });
    if (!next) return [];
    const crossfadeToNext = { ...crossfade!, nextClipId: next.id };
    copied.set(clipId, crossfadeToNext);
    return [{ type: "clip.update", clipId, patch: { audioState: { ...copy.audioState, crossfadeToNext } } }];
  });
}
