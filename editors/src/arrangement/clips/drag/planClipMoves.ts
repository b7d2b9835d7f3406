import { normalizeRavoScript } from "@corvane/midi-shared";
import { type IntentPatch, previewClipPatchFromOps } from "@corvane/page/project/core";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  audioWindowLengthBeats,
  buildClearSpanOps,
  type ClipRecord,
  nextCopyDisplayName,
  type ProjectOperation,
  type ProjectTempo,
  withoutGuardVersion,
} from "@corvane/project-ops";

interface ClipMove {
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
  const moving = new Set(moves.map(({ clipId }) => clipId));
  const tracks = new Set(moves.map(({ trackId }) => trackId));
  // Each move reads all of them: of a large song, only the tracks that something moves to.
  let clips = [...allClips].filter(({ id, trackId }) => tracks.has(trackId) || moving.has(id));
  const ops: ProjectOperation[] = [];
  const add = (operations: readonly ProjectOperation[]) => {
    ops.push(...operations.map(withoutGuardVersion));
    clips = withClipPatch(clips, operations);
  };

  const byId = new Map(clips.map((clip) => [clip.id, clip]));
  const found = moves.flatMap((move) => {
    const clip = byId.get(move.clipId);
    return clip ? [{ ...move, clip, lengthBeats: playedBeats(clip, tempo) }] : [];
  });
  for (const { trackId, startBeat, lengthBeats, clip } of inOrderOfTravel(keepTouching(found), trackOrder)) {
    add(clearSpanBetween(clips, moving, { trackId, startBeat, lengthBeats }, { tempo, timeSignature }));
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

type Span = Pick<ClipRecord, "trackId" | "startBeat" | "lengthBeats">;

/** Makes room for one of the clips that are being placed. Only those that stay give way. */
export function clearSpanBetween(
  clips: readonly ClipRecord[],
  placing: ReadonlySet<string>,
  span: Span,
  { tempo, timeSignature }: Omit<ClipMoveContext, "trackOrder">,
): readonly ProjectOperation[] {
  const { placed = [], standing = [] } = Object.groupBy(clips, ({ id }) => (placing.has(id) ? "placed" : "standing"));
  return buildClearSpanOps(standing, span, {
    tempo,
    normalize: (script) => normalizeRavoScript(script, timeSignature),
    createClipId: () => crypto.randomUUID(),
    // As they are called by now: one that has changed its track may have got another name.
    reservedNames: placed.map(({ name }) => name),
  });
}

export const playedBeats = (
  { audioState, lengthBeats }: Pick<ClipRecord, "audioState" | "lengthBeats">,
  tempo: ProjectTempo,
): number => (audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats);

/**
 * For clips that have all been shifted by the same way. The sums are rounded: of two that touched, the later one may now
 * begin a hair too early, and the store refuses the smallest overlap.
 */
export function keepTouching<Shifted extends Span>(shifted: readonly Shifted[]): readonly Shifted[] {
  const ends = new Map<string, number>();
  return shifted
    .toSorted((one, other) => one.startBeat - other.startBeat)
    .map((clip) => {
      const end = ends.get(clip.trackId) ?? 0;
      const overlap = end - clip.startBeat;
      const startBeat = overlap > 0 && overlap <= AUDIO_CLIP_BEAT_EPSILON ? end : clip.startBeat;
      ends.set(clip.trackId, startBeat + clip.lengthBeats);
      return { ...clip, startBeat };
    });
}

function inOrderOfTravel<Move extends ClipMove & { readonly clip: ClipRecord }>(
  moves: readonly Move[],
  trackOrder: readonly string[],
): readonly Move[] {
  const rowOf = (trackId: string) => trackOrder.indexOf(trackId);
  const way = ({ trackId, startBeat, clip }: Move) => ({
    rows: Math.sign(rowOf(trackId) - rowOf(clip.trackId)),
    beats: Math.sign(startBeat - clip.startBeat),
  });
  return moves.toSorted(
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
