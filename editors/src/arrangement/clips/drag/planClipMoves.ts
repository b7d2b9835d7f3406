import { normalizeRavoScript } from "@corvane/midi-shared";
import { clipCreateOp, type IntentPatch, previewClipPatchFromOps } from "@corvane/page/project/core";
import { applyClipOpsToList, keepFadeOut } from "@corvane/page/project/edit";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  atSlowestTempo,
  audioWindowLengthBeats,
  buildClearSpanOps,
  type ClearSpanOptions,
  type ClipRecord,
  canPassSlowestTempo,
  firstAvailableDisplayName,
  type KeepRange,
  nextCopyDisplayName,
  type ProjectOperation,
  type ProjectTempo,
  rangeOf,
  rangesBesideLater,
  SLOWEST_TEMPO,
  sliceWindow,
  withoutGuardVersion,
  withSoundingLength,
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
  const all = [...allClips];
  let clips: readonly ClipRecord[] = all.filter(({ id, trackId }) => tracks.has(trackId) || moving.has(id));
  const ops: ProjectOperation[] = [];
  const add = (operations: readonly ProjectOperation[]) => {
    ops.push(...operations.map(withoutGuardVersion));
    clips = applyClipOpsToList(clips, operations);
  };

  const byId = new Map(clips.map((clip) => [clip.id, clip]));
  const found = moves.flatMap((move) => {
    const clip = byId.get(move.clipId);
    return clip ? [{ ...move, clip, lengthBeats: playedBeats(clip, tempo) }] : [];
  });
  const stepAside = haveOverlaps(clips);
  const slowly = stepAside && planSlowMoves(clips, joinRounded(found), { trackOrder, tempo, timeSignature });
  if (slowly) return { ops: slowly, intent: { clips: previewClipPatchFromOps(slowly) } };
  // Where sounds lie over one another at any tempo, none could change its place among the others. Each steps aside on its
  // own track, where others may stay.
  for (const { clip } of stepAside ? found : []) {
    const startBeat = endOf([...all, ...clips, ...found]);
    add([{ type: "clip.update", clipId: clip.id, patch: { startBeat } }]);
  }
  for (const { trackId, startBeat, lengthBeats, behind, clip } of inOrderOfTravel(keepTouching(found), trackOrder)) {
    add(clearSpanBetween(clips, moving, { trackId, startBeat, lengthBeats }, { tempo, timeSignature }));
    const readNamesThere = () =>
      clips.filter((other) => other.trackId === trackId && other.id !== clip.id).map(({ name }) => name);
    const name = trackId === clip.trackId ? clip.name : nextCopyDisplayName(clip.name, readNamesThere());
    const patch = {
      ...(trackId !== clip.trackId && { trackId }),
      ...((stepAside || startBeat !== clip.startBeat) && { startBeat }),
      ...(name !== clip.name && { name }),
      ...cutTo(lengthBeats, { ...clip, startBeat }, tempo),
    };
    add([{ type: "clip.update", clipId: clip.id, patch }]);
    for (const range of behind) {
      const window = sliceWindow({ ...clip, startBeat }, range, tempo);
      add(clearSpanBetween(clips, moving, { trackId, ...window }, { tempo, timeSignature }));
      const pieceName = firstAvailableDisplayName(name, [
        ...readNamesThere(),
        name,
        ...found.map((move) => move.clip.name),
      ]);
      add([clipCreateOp({ ...clip, ...window, id: crypto.randomUUID(), trackId, name: pieceName })]);
    }
  }
  return { ops, intent: { clips: previewClipPatchFromOps(ops) } };
}

type Span = Pick<ClipRecord, "trackId" | "startBeat" | "lengthBeats">;
type FoundMove = ClipMove & Span & { readonly clip: ClipRecord };

/**
 * Where a faster tempo has laid sounds over one another, they are moved as if it had been set afterwards: all stay as long as
 * they were, but for what is newly covered. Null where they lie over one another also while the project is slow.
 */
function planSlowMoves(
  before: readonly ClipRecord[],
  moves: readonly FoundMove[],
  { trackOrder, ...context }: ClipMoveContext,
): readonly ProjectOperation[] | null {
  if (!canPassSlowestTempo(context.tempo)) return null;
  const moving = new Set(moves.map(({ clipId }) => clipId));
  const ops: ProjectOperation[] = [];
  let clips = before;
  for (const { clip, trackId, startBeat, lengthBeats } of inOrderOfTravel(moves, trackOrder)) {
    const formerSpan = trackId === clip.trackId ? { startBeat: clip.startBeat, lengthBeats } : undefined;
    const room = clearSpanBetween(
      clips,
      moving,
      { trackId, startBeat, lengthBeats },
      { ...context, isSlow: true, formerSpan },
    );
    clips = applyClipOpsToList(clips, room);
    const namesThere = clips
      .filter((other) => other.trackId === trackId && other.id !== clip.id)
      .map(({ name }) => name);
    const move: ProjectOperation = {
      type: "clip.update",
      clipId: clip.id,
      patch: {
        startBeat,
        ...(trackId !== clip.trackId && { trackId, name: nextCopyDisplayName(clip.name, namesThere) }),
      },
    };
    clips = applyClipOpsToList(clips, [move]);
    ops.push(...room.map(withoutGuardVersion), move);
  }
  const areApart = !haveOverlaps(clips.map((clip) => withSoundingLength(clip, SLOWEST_TEMPO)));
  return areApart ? atSlowestTempo(ops, context.tempo) : null;
}

/** Makes room for one of the clips that are being placed. Only those that stay give way. */
export function clearSpanBetween(
  clips: readonly ClipRecord[],
  placing: ReadonlySet<string>,
  span: Span,
  { timeSignature, ...options }: Omit<ClipMoveContext, "trackOrder"> & Pick<ClearSpanOptions, "isSlow" | "formerSpan">,
): readonly ProjectOperation[] {
  const { placed = [], standing = [] } = Object.groupBy(clips, ({ id }) => (placing.has(id) ? "placed" : "standing"));
  return buildClearSpanOps(standing, span, {
    ...options,
    normalize: (script) => normalizeRavoScript(script, timeSignature),
    createClipId: () => crypto.randomUUID(),
    // As they are called by now: one that has changed its track may have got another name.
    reservedNames: placed.map(({ name }) => name),
  }).map((operation) => keepFadeOut(operation, standing));
}

export const playedBeats = (
  { audioState, lengthBeats }: Pick<ClipRecord, "audioState" | "lengthBeats">,
  tempo: ProjectTempo,
): number => (audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats);

const endOf = (clips: readonly Span[]): number =>
  clips.reduce((end, { startBeat, lengthBeats }) => Math.max(end, startBeat + lengthBeats), 0);

export function haveOverlaps(clips: readonly Span[]): boolean {
  const ends = new Map<string, number>();
  return clips
    .toSorted((one, other) => one.startBeat - other.startBeat)
    .some(({ trackId, startBeat, lengthBeats }) => {
      const end = ends.get(trackId) ?? 0;
      ends.set(trackId, Math.max(end, startBeat + lengthBeats));
      return startBeat < end;
    });
}

type LaidOut<Shifted> = Shifted & {
  /** Where it goes on behind those that begin while it plays. */
  readonly behind: readonly KeepRange[];
};

/**
 * For clips that have all been shifted by the same way. The sums are rounded: of two that touched, the later one may now
 * begin a hair too early, and the store refuses the smallest overlap.
 */
export function joinRounded<Shifted extends Span>(shifted: readonly Shifted[]): readonly Shifted[] {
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

/** The same. Of two that lay over one another, the earlier one gives way to the later one. */
export function keepTouching<Shifted extends Span>(shifted: readonly Shifted[]): readonly LaidOut<Shifted>[] {
  const laterOnes = new Map<string, KeepRange[]>();
  return joinRounded(shifted)
    .toReversed()
    .map((clip) => {
      const range = rangeOf(clip);
      const later = laterOnes.get(clip.trackId) ?? [];
      const covering = later.slice(later.findLastIndex(({ startBeats }) => startBeats >= range.endBeats) + 1);
      laterOnes.set(clip.trackId, later);
      later.push(range);
      if (covering.length === 0) return { ...clip, behind: [] };
      const [first, ...behind] = rangesBesideLater(range, covering);
      return { ...clip, lengthBeats: first.endBeats - first.startBeats, behind };
    })
    .reverse();
}

/** What a clip that lay over the next one keeps of itself; nothing changes for any other. */
export function cutTo(
  lengthBeats: number,
  clip: Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats" | "audioState">,
  tempo: ProjectTempo,
): Partial<Pick<ClipRecord, "lengthBeats" | "contentOffsetBeats" | "audioState">> {
  if (lengthBeats >= playedBeats(clip, tempo)) return {};
  const range = { startBeats: clip.startBeat, endBeats: clip.startBeat + lengthBeats };
  const { startBeat, audioState, ...window } = sliceWindow(clip, range, tempo);
  return { ...window, ...(audioState && { audioState }) };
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
