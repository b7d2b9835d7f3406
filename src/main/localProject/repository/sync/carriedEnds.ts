import type { OperationMetadata } from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  type AudioClipStateV1,
  audioWindowLengthBeats,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  MIN_CLIP_LENGTH_BEATS,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
  selectById,
  splitWindow,
  targetsOf,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { isResolvedCommand } from "../edits/resolvedCommandTally.ts";
import { contentEnd, contentStart, isAt, lengthOf, originOf } from "./carriedCuts.ts";
import { saysMoreThanNotes } from "./carriedNotes.ts";
import { inOneDirection, playSameSound } from "./heardSounds.ts";
import { leaveTrack } from "./idleOperation.ts";
import { windowBehindFront } from "./movedFronts.ts";
import { haveSameContent } from "./remadeParts.ts";

/**
 * Others have cut a clip with notes whose end is moved here: that is the end of the piece by now that has these notes. The
 * clip itself would grow over it again. `piecesOf` tells the pieces that the entry's maker hadn't seen. Where others have moved
 * the front, or undone a cut there, the end goes where it was put all the same.
 */
export function carryEndsOver(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly string[],
): readonly ProjectOperation[] {
  const receipt = ops.some(movesEnd) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  const deleted = ops.flatMap((op) => (op.type === "clip.delete" ? op.clipId : []));
  /** What others have cut off an end that goes as the clip gets it back. */
  const cutAgain = selectById(live.clips, deleted.flatMap(piecesOf)).filter(({ id }) => !deleted.includes(id));
  /** An earlier plan has moved the end of others' piece: they may have cut that again since. */
  const inLaterPiece = (op: OperationOf<"clip.resize">): ProjectOperation => {
    const source = Object.values(afterSnapshots.clips).find(({ id }) => piecesOf(id).includes(op.clipId));
    const end = source && endOf(source);
    const isHolder = (each: ClipRecord) => each.contentOffsetBeats < end! && end! <= endOf(each);
    const holder = source && selectById(live.clips, piecesOf(source.id)).find(isHolder);
    return holder ? { ...op, clipId: holder.id, lengthBeats: end! - holder.contentOffsetBeats } : op;
  };
  const carried = ops.flatMap((op): readonly ProjectOperation[] => {
    if (!movesEnd(op)) return [op];
    const [before, whole] = [beforeSnapshots.clips[op.clipId], afterSnapshots.clips[op.clipId]];
    const joined = whole && findJoinedEnd(live, ops, beforeSnapshots.clips, whole);
    const after = joined ? { ...whole, lengthBeats: endOf(joined) - whole.contentOffsetBeats } : whole;
    const clip = findClip(live, op.clipId);
    if (!before && op.type === "clip.resize") return [inLaterPiece(op)];
    if (!before || !after || !clip || clip.asset) return [op];
    // Who moves only the front leaves the end, and the clip's place, to the others: they may have undone a cut there.
    const isAlone = ops.filter(isAbout(clip)).filter(saysMoreThanNotes).length === 1;
    const isOnlyFront = setsFront(op) && isAt(endOf(after), endOf(before)) && isAlone;
    if (isOnlyFront) {
      const placed = inPlaceOf(clip, op, before, after);
      const front = placed.type === "clip.update" ? placed.patch.contentOffsetBeats : undefined;
      return withLength(placed, endOf(clip) - (front ?? after.contentOffsetBeats));
    }
    const isOnlyEnd = after.contentOffsetBeats === before.contentOffsetBeats && !setsFront(op);
    const isBehindOther = isOnlyEnd && after.lengthBeats !== before.lengthBeats;
    const inPlace = isBehindOther || joined ? withLength(op, endOf(after) - clip.contentOffsetBeats) : [op];
    if (endOf(clip) >= endOf(before)) {
      const isNext = (each: ClipRecord) =>
        isAt(originOf(each, null), originOf(clip, null)) &&
        endOf(clip) < each.contentOffsetBeats &&
        each.contentOffsetBeats < endOf(after);
      const next = cutAgain.filter(isNext);
      if (next.length > 0) {
        return withLength(
          op,
          Math.min(...next.map(({ contentOffsetBeats }) => contentOffsetBeats)) - clip.contentOffsetBeats,
        );
      }
      return inPlace;
    }
    const pieceIds = piecesOf(clip.id);
    const pieces = selectById(live.clips, pieceIds);
    const { contentOffsetBeats: front } = setsFront(op) ? after : clip;
    // They have deleted the end as well.
    const isGone = pieceIds.length > 0 && endOf(clip) < endOf(after) && endOf(after) < endOf(before);
    if (pieces.length === 0) return isGone ? withLength(op, endOf(clip) - front) : inPlace;
    const end = endOf(after);
    const last = [clip, ...pieces].reduce((one, other) => (endOf(other) > endOf(one) ? other : one));
    const holder = [clip, ...pieces].find((each) => each.contentOffsetBeats < end && end <= endOf(each)) ?? last;
    // The clip's own end stays where others have cut it, also when they undo that before this is sent.
    const own =
      holder === clip || setsFront(op)
        ? withLength(op, (holder === clip ? end : endOf(clip)) - front)
        : withoutLength(op);
    const isMoved = end !== endOf(before) && holder !== clip;
    const resize = { type: "clip.resize", clipId: holder.id, lengthBeats: 0 } as const;
    return isMoved ? [...own, ...withLength(resize, end - holder.contentOffsetBeats)] : own;
  });
  const [track] = live.tracks;
  return carried.length > 0 || !track ? carried : [leaveTrack(track.id)];
}

/** The undo of a cut gives the clip the end of its piece, which others may have trimmed: the piece as it is now. */
export function findJoinedEnd(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  before: Readonly<Record<string, ClipRecord>>,
  whole: ClipRecord,
): ClipRecord | undefined {
  const { tempo } = live.project;
  const isEnd = (piece: ClipRecord) =>
    piece.trackId === whole.trackId &&
    piece.asset?.assetId === whole.asset?.assetId &&
    isAt(piece.startBeat + piece.lengthBeats, whole.startBeat + whole.lengthBeats) &&
    isAt(contentEnd(piece, tempo), contentEnd(whole, tempo));
  const joined = ops.flatMap((op) => (op.type === "clip.delete" ? (before[op.clipId] ?? []) : []));
  return findClip(live, joined.find(isEnd)?.id ?? "");
}

/**
 * Neither does a recording grow over what others have cut off an end that goes as it gets that back. Nor does a clip that comes
 * back lie over what others have kept of it: what was to go for it behind that stays.
 */
export function endAtCuts(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly string[],
): readonly ProjectOperation[] {
  const { tempo } = live.project;
  const deleted = ops.flatMap((op) => (op.type === "clip.delete" ? op.clipId : []));
  const cutAgain = selectById(live.clips, deleted.flatMap(piecesOf)).filter(({ id }) => !deleted.includes(id));
  const staying = new Set<string>();
  // The end that a cut makes again may have been cut off its clip by others, too.
  const elsewhere = new Set(isResolvedCommand(metadata) ? [...deleted, ...ops.flatMap(clipsOf).flatMap(piecesOf)] : []);
  const ended = ops.map((op) => {
    if (op.type === "clip.create" && (op.clip.audioState || !op.clip.asset)) {
      const { startBeat = 0, lengthBeats = 0, contentOffsetBeats = 0, ravoscript = "" } = op.clip;
      const returning = { ...op.clip, startBeat, lengthBeats, contentOffsetBeats, ravoscript } as ClipRecord;
      // Only what comes back has its notes in others' pieces: a new clip is another one, wherever it lies.
      const hasSame = (each: ClipRecord) =>
        (!!returning.asset || isResolvedCommand(metadata)) && haveSameContent(each, returning);
      const { whole, parts: same } = inOneDirection(returning, live.clips.filter(hasSame), tempo);
      const isInPlace = (each: ClipRecord) =>
        each.trackId === whole.trackId && isAt(each.startBeat, startIn(whole, each, tempo));
      const parts = same.filter((each) => isInPlace(each) || elsewhere.has(each.id));
      const kept = parts.filter((each) => !ops.some(isAbout(each)));
      const window = windowBefore(kept, whole, tempo);
      if (!window) return op;
      const isBehind = (each: ClipRecord) => {
        const beats = startIn(whole, each, tempo) - startBeat;
        return beats > window.lengthBeats && beats < lengthOf(whole, tempo);
      };
      for (const each of parts) if (isBehind(each)) staying.add(each.id);
      return { ...op, clip: { ...op.clip, ...window } };
    }
    const clip = op.type === "clip.update" ? findClip(live, op.clipId) : undefined;
    if (op.type !== "clip.update" || !clip) return op;
    const whole = { ...clip, ...op.patch };
    const front = isResolvedCommand(metadata) ? windowBehindFront(live, clip, whole, piecesOf) : undefined;
    const end = op.patch.audioState ? windowBefore(cutAgain, { ...whole, ...front }, tempo) : undefined;
    // What others have left of a part can lie behind that.
    const isLost = (part: ClipRecord) =>
      playSameSound(whole as ClipRecord, part) && !playSameSound({ ...whole, ...end } as ClipRecord, part);
    if (end) for (const part of selectById(live.clips, deleted).filter(isLost)) staying.add(part.id);
    return front || end ? { ...op, patch: { ...op.patch, ...front, ...end } } : op;
  });
  return staying.size === 0 ? ended : ended.filter((op) => op.type !== "clip.delete" || !staying.has(op.clipId));
}

/**
 * An earlier plan has joined pieces of others to one that is placed or deleted here. Those of them that stay after all, since others
 * have worked in them, aren't to be heard in that as well: it ends before them.
 */
export function endAtKeptPieces(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  keptIds: readonly string[],
): readonly ProjectOperation[] {
  if (keptIds.length === 0) return ops;
  const own = readLocalMutationReceipt(metadata)?.revert.beforeSnapshots.clips ?? {};
  const kept = selectById(live.clips, keptIds).filter(({ id }) => !own[id]);
  return ops.map((op) => {
    if (op.type !== "clip.update" || op.patch.lengthBeats === undefined || own[op.clipId]) return op;
    const clip = findClip(live, op.clipId);
    const end = clip && windowBefore(kept, { ...clip, lengthBeats: op.patch.lengthBeats }, live.project.tempo);
    return end ? { ...op, patch: { ...op.patch, ...end } } : op;
  });
}

/** Others have put something over the end, or the front, that was trimmed off here: what is left of the clip lies beside that. */
export function leaveCoveredEnds(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
): readonly ProjectOperation[] {
  const receipt = ops.some(movesEnd) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  const { tempo } = live.project;
  const isFrontCovered = ({ clipId, patch: { startBeat } }: OperationOf<"clip.update">): boolean => {
    const [clip, before, after] = [findClip(live, clipId), beforeSnapshots.clips[clipId], afterSnapshots.clips[clipId]];
    if (!clip || !before || !after || startBeat === undefined || startBeat >= clip.startBeat) return false;
    // Not by its place: a clip that was only moved begins with what it began with.
    const hasLessFront = contentStart(after, tempo) > contentStart(before, tempo);
    const isTrimmed = hasLessFront && isAt(contentEnd(after, tempo), contentEnd(before, tempo));
    const isOverFront = (each: ClipRecord) =>
      each.trackId === clip.trackId &&
      each.startBeat < clip.startBeat &&
      each.startBeat + each.lengthBeats > startBeat + AUDIO_CLIP_BEAT_EPSILON;
    return isTrimmed && live.clips.some(isOverFront);
  };
  return ops.map((op) => {
    if (op.type === "clip.update" && isFrontCovered(op)) return leaveTrack(live.tracks[0]!.id);
    const { clipId = "", lengthBeats = 0 } = asResize(op, tempo) ?? {};
    const [clip, before, after] = [findClip(live, clipId), beforeSnapshots.clips[clipId], afterSnapshots.clips[clipId]];
    if (!clip || !before || !after || lengthOf(after, tempo) >= lengthOf(before, tempo)) return op;
    const { trackId, startBeat } = clip;
    const isOverEnd = (each: ClipRecord) =>
      each.trackId === trackId &&
      each.startBeat > startBeat + clip.lengthBeats - AUDIO_CLIP_BEAT_EPSILON &&
      each.startBeat < startBeat + lengthBeats - AUDIO_CLIP_BEAT_EPSILON;
    return live.clips.some(isOverEnd) ? leaveTrack(trackId) : op;
  });
}

const clipsOf = (op: ProjectOperation): readonly string[] =>
  op.type === "clip.create" ? [op.clip.id ?? ""] : op.type === "clip.update" ? [op.clipId] : [];

type Content = Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats" | "audioState" | "asset">;

/** What is left of a clip before the first of the pieces that go on with its notes or its sound. */
export function windowBefore(
  pieces: readonly ClipRecord[],
  content: Content,
  tempo: ProjectTempo,
): { readonly lengthBeats: number; readonly audioState?: AudioClipStateV1 } | undefined {
  const whole = { ...content, lengthBeats: lengthOf(content, tempo) };
  const cuts = pieces
    .filter(({ asset }) => asset?.assetId === content.asset?.assetId)
    .map((piece) => splitWindow(whole, startIn(content, piece, tempo), tempo, { minimumPieceBeats: 0 }))
    .flatMap((split) => (split.ok ? split.left : []));
  const [first] = cuts.sort((one, other) => one.lengthBeats - other.lengthBeats);
  if (!first) return undefined;
  const { lengthBeats, audioState } = first;
  return { lengthBeats, ...(audioState && { audioState }) };
}

/** The beat at which a clip plays what the piece begins with. */
const startIn = (content: Content, piece: ClipRecord, tempo: ProjectTempo) =>
  content.startBeat + contentStart(piece, tempo) - contentStart(content, tempo);

export type MovesEnd = OperationOf<"clip.resize" | "clip.update" | "clip.content.replace">;

export function movesEnd(op: ProjectOperation): op is MovesEnd {
  if (op.type === "clip.update") return op.patch.lengthBeats !== undefined;
  return op.type === "clip.resize" || (op.type === "clip.content.replace" && op.lengthBeats !== undefined);
}

/** An undo sets the length along with the version that it expects, and a recording's end is that of its sound. */
export function asResize(op: ProjectOperation, tempo: ProjectTempo): OperationOf<"clip.resize"> | undefined {
  if (op.type !== "clip.update") return op.type === "clip.resize" ? op : undefined;
  const { lengthBeats, expectedVersion, audioState, ...others } = op.patch;
  if (lengthBeats === undefined || Object.keys(others).length > 0) return undefined;
  return {
    type: "clip.resize",
    clipId: op.clipId,
    lengthBeats: audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats,
  };
}

const setsFront = (op: MovesEnd) => op.type === "clip.update" && op.patch.contentOffsetBeats !== undefined;

export const isAbout = (clip: ClipRecord) => (op: ProjectOperation) => targetsOf(op).some(({ id }) => id === clip.id);

/** With its notes where others have moved them. */
function inPlaceOf(clip: ClipRecord, op: MovesEnd, before: ClipRecord, after: ClipRecord): MovesEnd {
  if (op.type !== "clip.update" || op.patch.startBeat === undefined) return op;
  const beats = (one: ClipRecord, other: ClipRecord) => one.startBeat - other.startBeat;
  const shown = (one: ClipRecord, other: ClipRecord) => one.contentOffsetBeats - other.contentOffsetBeats;
  if (!isAt(beats(after, before), shown(after, before))) return op;
  const startBeat = clip.startBeat + shown(after, clip);
  // Others have moved it so far to the front that the song would have to begin earlier.
  const contentOffsetBeats = after.contentOffsetBeats + Math.max(0, -startBeat);
  return { ...op, patch: { ...op.patch, startBeat: Math.max(0, startBeat), contentOffsetBeats } };
}

/** Where nothing would be left of the clip, it stays as it is. */
function withLength(op: MovesEnd, lengthBeats: number): readonly ProjectOperation[] {
  const isLeft = lengthBeats >= MIN_CLIP_LENGTH_BEATS;
  if (op.type === "clip.resize") return isLeft ? [{ ...op, lengthBeats }] : [];
  if (op.type === "clip.content.replace") return [{ ...op, lengthBeats: isLeft ? lengthBeats : undefined }];
  const { startBeat, contentOffsetBeats, lengthBeats: _, ...others } = op.patch;
  return [{ ...op, patch: isLeft ? { ...op.patch, lengthBeats } : others }];
}

function withoutLength(op: MovesEnd): readonly ProjectOperation[] {
  if (op.type === "clip.resize") return [];
  if (op.type === "clip.content.replace") return [{ ...op, lengthBeats: undefined }];
  const { lengthBeats, ...patch } = op.patch;
  return Object.keys(patch).some((field) => field !== "expectedVersion") ? [{ ...op, patch }] : [];
}

const endOf = ({ contentOffsetBeats, lengthBeats }: ClipRecord) => contentOffsetBeats + lengthBeats;
