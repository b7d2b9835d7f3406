import {
  type HistoryRestoreRequest,
  type LocalProjectOperation,
  notesWrittenBy,
  type OperationMetadata,
} from "@corvane/agent";
import {
  audioBeatsToSeconds,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  locallyCreatedIds,
  type ProjectOperation,
  type ProjectTempo,
  selectById,
  trimAudioWindowEnd,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import {
  afterOps,
  contentEnd,
  contentStart,
  findSamePieces,
  isAt,
  isUpTo,
  lengthOf,
  type OthersCuts,
  originOf,
} from "./carriedCuts.ts";
import { asResize, movesEnd } from "./carriedEnds.ts";
import { readNotesMade } from "./carriedNotes.ts";
import { allConfirmedPieces, piecesIn, piecesOf, showSamePart, withSources } from "./cutPieces.ts";
import { along, isTurned, playSameSound } from "./heardSounds.ts";
import { leaveTrack } from "./idleOperation.ts";
import { deletedIds } from "./keptWork.ts";
import { rewriteEntry } from "./rewrittenEntries.ts";
import { findShowing } from "./shownPieces.ts";

// Where two devices have made the same cut, whoever comes later goes on in the piece of the first.

/** Lets the waiting entries go on in others' pieces where they have made the same ones. */
export function shareSamePieces(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
  othersOf: (entry: LocalProjectOperation) => OthersCuts,
  heardBy: (entry: LocalProjectOperation) => EngineProjectSnapshot,
): boolean {
  const same = findSamePieces(confirmed, pending, othersOf, heardBy);
  for (const [own, theirs] of same) store.samePieces.set(own, theirs);
  goOnInPieces(store, confirmed.projectId, same);
  return same.size > 0;
}

/** The same for those that a rebase has found that was rolled back: an entry with the cut may be given up before the next one. */
export function shareFoundPieces(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  waiting: readonly ProjectOperation[],
): void {
  const made = locallyCreatedIds(waiting);
  const isThere = (id: string) => findClip(confirmed, id) !== undefined;
  const found = [...store.samePieces].filter(([own, theirs]) => made.has(own) && !isThere(own) && isThere(theirs));
  goOnInPieces(store, confirmed.projectId, new Map(found));
}

/** In all that waits since a place of the log. */
export function goOnInPieces(
  store: LocalProjectStore,
  projectId: string,
  same: ReadonlyMap<string, string>,
  localSequence = 0,
): void {
  const rename = statement(
    store,
    `UPDATE project_operation_log
     SET ops_json = replace(ops_json, ?, ?), metadata_json = replace(metadata_json, ?, ?)
     WHERE project_id = ? AND local_sequence >= ? AND status IN ('pending', 'conflict')`,
  );
  for (const [own, theirs] of same) rename.run(own, theirs, own, theirs, projectId, localSequence);
}

/** The same where others have undone a cut and made it again: whoever works in the first piece goes on in the new one. */
export function goOnInRecutPieces(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  former: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
): boolean {
  const deleted = former.clips.filter(({ id }) => !findClip(confirmed, id));
  const waiting = deleted.length > 0 ? JSON.stringify(pending.map(({ ops }) => ops)) : "";
  const gone = deleted.filter(({ id }) => waiting.includes(id));
  if (gone.length === 0) return false;
  const { tempo } = confirmed.project;
  const cuts = allConfirmedPieces(store, confirmed.projectId);
  const same = gone.flatMap((piece) => {
    const source = cuts.find(({ id }) => id === piece.id)?.sourceId;
    const isSame = (clip: ClipRecord | undefined) =>
      clip !== undefined &&
      !findClip(former, clip.id) &&
      isAt(contentStart(clip, tempo), contentStart(piece, tempo)) &&
      isAt(clip.startBeat, piece.startBeat);
    const again = cuts.find(({ id, sourceId }) => sourceId === source && isSame(findClip(confirmed, id)));
    return again ? [[piece.id, again.id] as const] : [];
  });
  for (const [piece, again] of same) store.samePieces.set(piece, again);
  goOnInPieces(store, confirmed.projectId, new Map(same));
  return same.length > 0;
}

export interface UncutPiece {
  /** The clip that shows again what the piece did. */
  readonly clipId: string;
  readonly trackId: string;
  /** As it was last: where in its sound it began is another beat at another tempo. */
  readonly piece: ClipRecord;
}

/** The pieces that are gone since others have undone their cuts. */
export function findUncutPieces(
  confirmed: EngineProjectSnapshot,
  former: EngineProjectSnapshot,
): ReadonlyMap<string, UncutPiece> {
  const present = new Set(confirmed.clips.map(({ id }) => id));
  return new Map(
    former.clips.flatMap((piece) => {
      if (present.has(piece.id)) return [];
      const { tempo } = confirmed.project;
      const possible = piece.asset ? lastSoundsBefore([former, confirmed], piece) : confirmed.clips;
      const clip = possible.find((each) => hasGrownOver(each, piece, findClip(former, each.id), tempo));
      if (!clip) return [];
      return [[piece.id, { clipId: clip.id, trackId: clip.trackId, piece }] as const];
    }),
  );
}

/**
 * Both parts of a recording were turned around, each in its place, before others have undone the cut: by now, the clip begins with
 * what the piece played. Who has deleted what was left of the clip keeps that, and goes on with it in the clip.
 */
export function keepJoinedFronts(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  former: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
): boolean {
  const { tempo } = confirmed.project;
  const deleted = deletedIds(pending.flatMap(({ ops }) => ops));
  const joined = former.clips.filter(({ id, asset }) => asset && !deleted.has(id) && !findClip(confirmed, id));
  if (joined.length === 0) return false;
  const isFound = pending.map(({ id, ops, localSequence }) => {
    const kept = ops.map((op) => {
      const [left, clip] =
        op.type === "clip.delete" ? [former, confirmed].map((each) => findClip(each, op.clipId)) : [];
      if (!left || !clip) return op;
      const startOf = (part: ClipRecord) => contentStart(along(part, clip), tempo);
      const isFront = (piece: ClipRecord) =>
        isUpTo(startOf(clip), startOf(piece)) && hasGrownOver(clip, left, piece, tempo);
      const front = joined.find(isFront);
      if (!front) return op;
      goOnInPieces(store, confirmed.projectId, new Map([[front.id, clip.id]]), localSequence + 1);
      return withEnd(clip, startOf(left) - startOf(clip), tempo);
    });
    if (valuesEqual(kept, ops)) return false;
    rewriteEntry(store, id, kept);
    return true;
  });
  return isFound.includes(true);
}

/**
 * The same sound may lie there more than once: the piece was cut off the clip before it. That may have been moved until the cut
 * was undone, or since.
 */
function lastSoundsBefore(
  [former, confirmed]: readonly [EngineProjectSnapshot, EngineProjectSnapshot],
  { asset, trackId, startBeat }: ClipRecord,
): readonly ClipRecord[] {
  const ids = [former, confirmed].flatMap(({ clips }) =>
    clips
      .filter(
        (clip) => clip.asset?.assetId === asset?.assetId && clip.trackId === trackId && clip.startBeat < startBeat,
      )
      .sort((one, other) => one.startBeat - other.startBeat)
      .slice(-1)
      .map(({ id }) => id),
  );
  return selectById(confirmed.clips, ids);
}

/**
 * What waits to be cut, made shorter or longer, or written in such a piece goes on in the clip. Notes only where nothing else
 * was done with the piece here. Who has deleted only what was left of the clip has it cut again.
 */
export function goOnInUncutClips(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  uncut: ReadonlyMap<string, UncutPiece>,
  pending: readonly LocalProjectOperation[],
): boolean {
  if (uncut.size === 0) return false;
  const waiting = pending.flatMap(({ ops }) => ops);
  const deleted = deletedIds(waiting);
  const joined = new Map(uncut);
  const { tempo } = confirmed.project;
  let reached = confirmed;
  const entries = pending.map((entry) => {
    const found = reached;
    // A trim that waits was made before others have joined the pieces.
    reached = afterOps(
      found,
      entry.ops.filter((op) => !movesEnd(op)),
    );
    const again = (clipId: string) => cutAgain(found, clipId, withSources([clipId], waiting), joined, deleted);
    // It may have been cut here before the piece.
    const holderOf = ({ clipId, piece }: UncutPiece) =>
      selectById(found.clips, [clipId, ...piecesOf(clipId, piecesIn(waiting))]).find((clip) => {
        const start = contentStart(along(piece, clip), tempo);
        return isUpTo(contentStart(clip, tempo), start) && start < contentEnd(clip, tempo);
      });
    return inUncutClips(store, confirmed, entry, joined, deleted, again, holderOf);
  });
  const written = new Set(entries.flatMap(({ ops }) => ops.flatMap((op) => notesWrittenBy(op)?.clipId ?? [])));
  const same = [...joined].flatMap(([id, { clipId }]) =>
    written.has(id) && isOnlyWritten(id, clipId, entries) ? [[id, clipId] as const] : [],
  );
  for (const [piece, clip] of same) store.samePieces.set(piece, clip);
  goOnInPieces(store, confirmed.projectId, new Map(same));
  return same.length > 0 || entries.some((entry, index) => entry !== pending[index]);
}

function inUncutClips(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  entry: LocalProjectOperation,
  uncut: ReadonlyMap<string, UncutPiece>,
  deleted: ReadonlySet<string>,
  cutsBefore: (clipId: string) => readonly ProjectOperation[],
  holderOf: (piece: UncutPiece) => ClipRecord | undefined,
): LocalProjectOperation {
  const own = readNotesMade(entry.metadata)?.after;
  const { tempo } = confirmed.project;
  const { beforeSnapshots: before, afterSnapshots: after } = readLocalMutationReceipt(entry.metadata)?.revert ?? {};
  /** Whether only what was left of a clip was turned around: the rest, which others have joined to it again, wasn't heard so. */
  const isFrontTurned = (id: string) => {
    const [was, is] = [before?.clips[id], after?.clips[id]];
    const isRest = ({ clipId, piece }: UncutPiece) => clipId === id && !playSameSound(was!, piece);
    return was && is && isTurned(was, is) && [...uncut.values()].some(isRest);
  };
  /** Whether the entry undoes a cut as well: what others have joined to that piece goes on in the same clip. */
  const isJoinedHere = (id: string) => {
    const piece = before?.clips[id];
    return piece && Object.values(after!.clips).some((clip) => hasGrownOver(clip, piece, before.clips[clip.id], tempo));
  };
  /** A level or a fade is carried over with the piece's length, which it hasn't changed. */
  const isAsLong = (id: string) => {
    const [was, is] = [before?.clips[id], after?.clips[id]];
    return was !== undefined && is !== undefined && isAt(lengthOf(was, tempo), lengthOf(is, tempo));
  };
  const clipOf = (piece: UncutPiece | undefined) => piece && (holderOf(piece) ?? findClip(confirmed, piece.clipId));
  const ops = entry.ops.flatMap((op): readonly ProjectOperation[] => {
    if (op.type === "clip.split") return [{ ...op, clipId: clipOf(uncut.get(op.clipId))?.id ?? op.clipId }];
    if (op.type === "clip.delete") return isJoinedHere(op.clipId) ? [op] : [...cutsBefore(op.clipId), op];
    const resize = asResize(op, tempo);
    if (resize && !isAsLong(resize.clipId)) {
      const joined = uncut.get(resize.clipId);
      const clip = clipOf(joined);
      if (!joined || !clip) return [op];
      // Its front may have been trimmed here before.
      const piece = own?.[resize.clipId] ?? joined.piece;
      const end = contentStart(piece, tempo) + resize.lengthBeats;
      return [withEnd(clip, end - contentStart(clip, tempo), tempo)];
    }
    const id = op.type === "clip.update" ? op.clipId : (notesWrittenBy(op)?.clipId ?? "");
    const whole = uncut.get(id);
    if (isFrontTurned(id)) return [...cutsBefore(id), op];
    if (!own || !whole) return [op];
    // Whoever writes in the end and then deletes the front keeps the end.
    const cuts = deleted.has(whole.clipId) ? cutsBefore(whole.clipId) : [];
    if (cuts.length > 0) return [...cuts, op];
    // What was written in a clip, and went along into others' pieces of it, is in the clip all the same. So is its undo.
    const isInClip = writesOnlyNotes(op) && own[id]?.ravoscript === own[whole.clipId]?.ravoscript;
    return !own[id] || isInClip ? [] : [op];
  });
  if (ops.length === 0 || valuesEqual(ops, entry.ops)) return entry;
  rewriteEntry(store, entry.id, ops);
  return { ...entry, ops };
}

/**
 * Others have undone the cut at the end that was moved in here: whoever did that didn't mean what lay behind it, and the clip
 * stays as it is. `joinedTo` tells the pieces that are in a clip again.
 */
export function leaveTrimsOfJoined(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  joinedTo: (clipId: string) => readonly UncutPiece[],
): readonly ProjectOperation[] {
  const { tempo } = live.project;
  return ops.map((op) => {
    const resize = asResize(op, tempo);
    const clip = findClip(live, resize?.clipId ?? "");
    const joined = resize && clip ? joinedTo(clip.id) : [];
    if (!resize || !clip || joined.length === 0) return op;
    const receipt = readLocalMutationReceipt(metadata)?.revert;
    const [before, after] = [receipt?.beforeSnapshots.clips[clip.id], receipt?.afterSnapshots.clips[clip.id]];
    if (before && after && contentEnd(after, tempo) >= contentEnd(before, tempo)) return op;
    // What was made shorter may have been a piece that is in the clip again.
    const end = before ? contentEnd(before, tempo) : contentStart(clip, tempo) + resize.lengthBeats;
    const isHidden = (start: number) => start > end - 1e-6 && start < contentEnd(clip, tempo);
    return joined.some(({ piece }) => isHidden(contentStart(piece, tempo))) ? leaveTrack(clip.trackId) : op;
  });
}

/**
 * The cuts that others have undone in a clip, or in what was cut off that here, where one of the pieces is to stay. From then on
 * they are there again.
 */
function cutAgain(
  found: EngineProjectSnapshot,
  clipId: string,
  sources: ReadonlySet<string>,
  uncut: Map<string, UncutPiece>,
  deleted: ReadonlySet<string>,
): readonly ProjectOperation[] {
  const clip = findClip(found, clipId);
  if (!clip) return [];
  const { tempo } = found.project;
  const [start, origin] = [contentStart(clip, tempo), originOf(clip, tempo)];
  const pieces = [...uncut]
    .filter(([, { clipId: id }]) => sources.has(id))
    .map(([id, { piece }]) => ({ id, pieceStart: contentStart(along(piece, clip), tempo) }))
    .filter(({ pieceStart }) => start < pieceStart && pieceStart < start + lengthOf(clip, tempo))
    .sort((one, other) => other.pieceStart - one.pieceStart);
  if (deleted.has(clipId) && pieces.every(({ id }) => deleted.has(id))) return [];
  return pieces.map(({ id, pieceStart }) => {
    uncut.delete(id);
    return { type: "clip.split", clipId, splitBeat: origin + pieceStart, createdClipId: id };
  });
}

function withEnd(clip: ClipRecord, lengthBeats: number, tempo: ProjectTempo): ProjectOperation {
  if (!clip.audioState) return { type: "clip.resize", clipId: clip.id, lengthBeats };
  const seconds = audioBeatsToSeconds(lengthBeats, tempo);
  const { startBeat, contentOffsetBeats, ...patch } = trimAudioWindowEnd(clip, seconds, tempo);
  return { type: "clip.update", clipId: clip.id, patch: { ...patch, audioState: patch.audioState! } };
}

/**
 * By what they show of their notes or their sound: another tempo lays the parts of a sound elsewhere, and others may have moved
 * the clip at once. One without an `earlier` state has come back.
 */
export function hasGrownOver(
  clip: ClipRecord,
  piece: ClipRecord,
  earlier: ClipRecord | undefined,
  tempo: ProjectTempo,
): boolean {
  const found = earlier ?? clip;
  const isBeside = found.trackId === piece.trackId && isAt(originOf(found, tempo), originOf(piece, tempo));
  const part = along(piece, clip);
  const [start, end] = [contentStart(part, tempo), contentEnd(part, tempo)];
  return (
    clip.asset?.assetId === piece.asset?.assetId &&
    ((piece.asset && earlier) || isBeside) &&
    // Another one in the same place is no clip off which the piece was cut.
    (earlier ? isUpTo(contentEnd(along(earlier, clip), tempo), start) : !isUpTo(start, contentStart(clip, tempo))) &&
    isUpTo(end, contentEnd(clip, tempo))
  );
}

function isOnlyWritten(pieceId: string, clipId: string, pending: readonly LocalProjectOperation[]): boolean {
  return pending.every(({ ops, metadata }) => {
    const own = ops.filter((op) => JSON.stringify(op).includes(pieceId));
    return own.length === 0 || (own.every(writesOnlyNotes) && !JSON.stringify([ops, metadata]).includes(clipId));
  });
}

const writesOnlyNotes = (op: ProjectOperation) =>
  op.type === "clip.content.replace" ||
  (op.type === "clip.update" && Object.keys(op.patch).every((field) => NOTE_FIELDS.has(field)));

const NOTE_FIELDS: ReadonlySet<string> = new Set(["ravoscript", "expectedVersion"]);

/** The same for what is to be undone or done again. */
export function withSamePieces<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const recorded = new Set(
    request.bases.flatMap(({ before, after }) => Object.keys({ ...before.clips, ...after.clips })),
  );
  /** Others have undone the cut: its notes are in the whole clip. */
  const wholeOf = (id: string) => {
    const sides = request.bases.flatMap(({ before, after }) => [before.clips[id], after.clips[id]]);
    const [first] = sides;
    if (!first || !sides.every((side) => side && side.startBeat === first.startBeat && showSamePart(side, first))) {
      return undefined;
    }
    const latest = request.direction === "undo" ? sides.at(-1)! : first;
    const whole = findShowing(live, latest);
    return whole && !recorded.has(whole.id) ? whole.id : undefined;
  };
  let bases = request.bases;
  for (const id of recorded) {
    const theirs = findClip(live, id) ? undefined : (store.samePieces.get(id) ?? wholeOf(id));
    if (theirs) bases = JSON.parse(JSON.stringify(bases).replaceAll(id, theirs));
  }
  return bases === request.bases ? request : { ...request, bases };
}
