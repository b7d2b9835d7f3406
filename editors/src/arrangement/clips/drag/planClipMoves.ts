import { normalizeRavoScript } from "@corvane/midi-shared";
import { type IntentPatch, previewClipPatchFromOps } from "@corvane/page/project/core";
import {
  audioWindowLengthBeats,
  buildClearSpanOps,
  type ClipRecord,
  nextCopyDisplayName,
  type ProjectOperation,
  type ProjectTempo,
  withoutGuardVersion,
} from "@corvane/project-ops";

export interface ClipMove {
  readonly clipId: string;
  readonly trackId: string;
  readonly startBeat: number;
}

export interface ClipMoveContext {
  readonly trackOrder: readonly string[];
  readonly tempo: ProjectTempo;
  readonly timeSignature: string;
}

/**
 * Moves several clips by the same way, and makes room for them. They may take each other's places: the one that is
 * furthest on the way goes first, so that none ever lies on another.
 */
export function planClipMoves(
  allClips: Iterable<ClipRecord>,
  moves: readonly ClipMove[],
  { trackOrder, tempo, timeSignature }: ClipMoveContext,
): { readonly ops: readonly ProjectOperation[]; readonly intent: IntentPatch } {
  let clips = [...allClips];
  const moving = new Set(moves.map(({ clipId }) => clipId));
  const movingNames = clips.filter(({ id }) => moving.has(id)).map(({ name }) => name);
  const ops: ProjectOperation[] = [];
  const add = (operations: readonly ProjectOperation[]) => {
    ops.push(...operations.map(withoutGuardVersion));
    clips = withClipPatch(clips, operations);
  };

  for (const { trackId, startBeat, clip } of inOrderOfTravel(moves, clips, trackOrder)) {
    const lengthBeats = clip.audioState ? audioWindowLengthBeats(clip.audioState, tempo) : clip.lengthBeats;
    const standing = clips.filter(({ id }) => !moving.has(id));
    add(
      buildClearSpanOps(
        standing,
        { trackId, startBeat, lengthBeats },
        {
          tempo,
          normalize: (script) => normalizeRavoScript(script, timeSignature),
          createClipId: () => crypto.randomUUID(),
          reservedNames: movingNames,
        },
      ),
    );
    const namesThere = clips
      .filter((other) => other.trackId === trackId && other.id !== clip.id)
      .map(({ name }) => name);
    const name = trackId === clip.trackId ? clip.name : nextCopyDisplayName(clip.name, namesThere);
    const patch = {
      ...(trackId !== clip.trackId && { trackId }),
      ...(startBeat !== clip.startBeat && { startBeat }),
      ...(name !== clip.name && { name }),
    };
    add([{ type: "clip.update", clipId: clip.id, patch }]);
  }
  return { ops, intent: { clips: previewClipPatchFromOps(ops) } };
}

function inOrderOfTravel(moves: readonly ClipMove[], clips: readonly ClipRecord[], trackOrder: readonly string[]) {
  const byId = new Map(clips.map((clip) => [clip.id, clip]));
  const found = moves.flatMap((move) => {
    const clip = byId.get(move.clipId);
    return clip ? [{ ...move, clip }] : [];
  });
  const rowOf = (trackId: string) => trackOrder.indexOf(trackId);
  const way = ({ trackId, startBeat, clip }: (typeof found)[number]) => ({
    rows: Math.sign(rowOf(trackId) - rowOf(clip.trackId)),
    beats: Math.sign(startBeat - clip.startBeat),
  });
  return found.toSorted(
    (one, other) =>
      way(one).rows * (rowOf(other.clip.trackId) - rowOf(one.clip.trackId)) ||
      way(one).beats * (other.clip.startBeat - one.clip.startBeat),
  );
}

/** The clips as they are after these operations. */
export function withClipPatch(clips: readonly ClipRecord[], operations: readonly ProjectOperation[]): ClipRecord[] {
  const patch = new Map(Object.entries(previewClipPatchFromOps(operations)));
  const known = clips.flatMap((clip) => {
    const change = patch.get(clip.id);
    patch.delete(clip.id);
    if (change === null) return [];
    return [change ? { ...clip, ...change } : clip];
  });
  return [...known, ...([...patch.values()].filter(Boolean) as ClipRecord[])];
}
