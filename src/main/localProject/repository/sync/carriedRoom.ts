import type { OperationMetadata } from "@corvane/agent";
import {
  buildClearSpanOps,
  type ClipRecord,
  clipsOverlap,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  MIN_CLIP_LENGTH_BEATS,
  type ProjectOperation,
  type ProjectTempo,
  selectById,
  splitWindow,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { takesWorkBack } from "../edits/resolvedCommandTally.ts";
import { contentEnd, contentStart, isAt, isUpTo, originOf, playSamePart } from "./carriedCuts.ts";
import { isAbout } from "./carriedEnds.ts";
import { saysMoreThanNotes } from "./carriedNotes.ts";
import { doesNothing, leaveTrack } from "./idleOperation.ts";
import { linesOf } from "./noteLines.ts";
import { isEndOf } from "./ownTrack.ts";

interface WithRoom {
  /** What makes room where it is still needed, to be done first. */
  readonly room: readonly ProjectOperation[];
  readonly ops: readonly ProjectOperation[];
}

/**
 * A clip was cut or deleted here because another one was put over it, and others have moved it since, or trimmed it: it stays as
 * they have put it, and only what is covered there goes. So it does of what others have cut into `piecesOf` it. `isUsed` tells
 * whether later entries have to do with a clip, `isElsewhere` whether it had to go to a new track, where it covers nothing.
 */
export function leaveMovedClips(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  isUsed: (clipId: string) => boolean,
  piecesOf: (clipId: string) => readonly string[],
  isElsewhere: (clipId: string) => boolean,
): WithRoom {
  const receipt = ops.length > 1 && ops.some(mayMakeRoom) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return { room: [], ops };
  const { tempo } = live.project;
  const [before, after] = [receipt.revert.beforeSnapshots.clips, receipt.revert.afterSnapshots.clips];
  const placed = Object.values(after).filter((clip) => !before[clip.id] || isMoved(before[clip.id]!, clip, tempo));
  const room: ProjectOperation[] = [];
  let rest = ops;
  for (const earlier of Object.values(before)) {
    const [mine, theirs] = [after[earlier.id], findClip(live, earlier.id)];
    if (!theirs || (mine && isMoved(earlier, mine, tempo))) continue;
    const isInPlace = !isMoved(earlier, theirs, tempo);
    const ends = placed.filter((clip) => isEndOf(clip, earlier, mine));
    const covering = placed.filter((clip) => !ends.includes(clip) && areOver(clip, earlier));
    const pieces = isInPlace ? selectById(live.clips, piecesOf(theirs.id)) : [];
    // Where the clip was cut in two to make room, its end is made here: it goes on up to their piece.
    const isCovered = pieces.some((piece) => ends.length > 0 || covering.some((clip) => areOver(clip, piece)));
    if (isInPlace && !isCovered && (pieces.length > 0 || playSamePart(earlier, theirs, tempo))) continue;
    const own = rest.filter(isAbout(earlier)).filter(saysMoreThanNotes);
    if (covering.length === 0 || own.length === 0 || !own.every(mayMakeRoom)) continue;
    // What an undo joins to another clip is deleted for good. What else plays the same is a copy of it.
    const isJoined = (clip: ClipRecord) => takesWorkBack(metadata) && goesOnIn(clip, earlier);
    const staying = covering.filter(({ id, trackId }) => before[id]?.trackId !== trackId || !isElsewhere(id));
    const cleared = roomIn(theirs, staying, tempo, mine === undefined, ends[0]?.id);
    const makesRoom = (op: ProjectOperation) =>
      own.includes(op) || ends.some((end) => isAbout(end)(op) || makes(end)(op));
    const [end] = ends;
    const isSplit = mine && end && !isInPlace && cleared.length === 0 && (isUsed(mine.id) || isUsed(end.id));
    const split = isSplit ? splitLike(earlier, theirs, [mine, end], isUsed(mine.id), tempo) : undefined;
    if (split) {
      // Something else was done with one of the parts: both are needed, where they have moved the clip.
      room.push(split);
      rest = rest.filter((op) => !makesRoom(op));
      continue;
    }
    const isMissed = (end: ClipRecord) => isUsed(end.id) && !cleared.some(makes(end));
    if (ends.some(isMissed) || (!mine && covering.some(isJoined))) continue;
    if (isInPlace && !isOnlyRoom(earlier, mine, covering, tempo)) continue;
    rest = rest.filter((op) => !makesRoom(op));
    // Where nothing would be left of what others have trimmed, what was left here stays, and they are told.
    const isTrimmed = isInPlace && pieces.length === 0 && isPartOf(theirs, earlier, tempo);
    const isWhole = cleared.length === 0 && ends.length === 0 && staying.some((clip) => areOver(clip, theirs));
    if (mine && isTrimmed && isWhole) {
      rest = rest.filter((op) => !doesNothing(op));
      room.push(...own, leaveTrack(mine.trackId));
    }
    room.push(...cleared);
    room.push(...pieces.flatMap((piece) => roomIn(piece, staying, tempo, true, ends[0]?.id)));
  }
  return { room, ops: rest };
}

/** Whether others have moved a clip that the waiting operations cut or delete. */
export function mustLeaveMovedClips(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const making = new Set(operations.filter(mayMakeRoom).map((op) => (op as { clipId: string }).clipId));
  return [...making].some((id) => {
    const [earlier, clip] = [findClip(before, id), findClip(after, id)];
    return earlier && clip && earlier !== clip && isMoved(earlier, clip, after.project.tempo);
  });
}

/** Says nothing of it but its window, or deletes it. */
function mayMakeRoom(op: ProjectOperation): boolean {
  if (op.type !== "clip.update") return op.type === "clip.delete";
  return op.patch.lengthBeats !== undefined && op.patch.ravoscript === undefined && op.patch.trackId === undefined;
}

/**
 * Cuts a clip in two that others have moved and maybe trimmed, as it was here to make room. Nothing covers its middle there: that stays
 * with the part that nothing else was done with.
 */
function splitLike(
  earlier: ClipRecord,
  clip: ClipRecord,
  [front, end]: readonly [ClipRecord, ClipRecord],
  isFrontUsed: boolean,
  tempo: ProjectTempo,
): ProjectOperation | undefined {
  const isTrimmed = clip.lengthBeats !== earlier.lengthBeats;
  const beats = isTrimmed ? originOf(clip, tempo) - originOf(earlier, tempo) : clip.startBeat - earlier.startBeat;
  const splitBeat = beats + (isFrontUsed ? front.startBeat + front.lengthBeats : end.startBeat);
  if (!splitWindow(clip, splitBeat, tempo, { minimumPieceBeats: MIN_CLIP_LENGTH_BEATS }).ok) return undefined;
  return { type: "clip.split", clipId: clip.id, splitBeat, createdClipId: end.id, rightClipName: end.name };
}

const makes = (clip: ClipRecord) => (op: ProjectOperation) => createdIds(op).includes(clip.id);

/** Not only cut, with its notes or its sound in their place. */
export const isMoved = (before: ClipRecord, after: ClipRecord, tempo: ProjectTempo) =>
  before.trackId !== after.trackId || !isAt(originOf(before, tempo), originOf(after, tempo));

type Place = Pick<ClipRecord, "trackId" | "startBeat" | "lengthBeats">;

export const areOver = (clip: Place, other: Place): boolean =>
  clip.trackId === other.trackId && clipsOverlap(clip.startBeat, clip.lengthBeats, other.startBeat, other.lengthBeats);

/** Whether it is the other one, only trimmed. */
function isPartOf(clip: ClipRecord, other: ClipRecord, tempo: ProjectTempo): boolean {
  const settingsOf = ({ audioState }: ClipRecord) =>
    audioState ? { ...audioState, sourceStartSeconds: 0, sourceDurationSeconds: 0 } : null;
  const isWithin =
    isUpTo(contentStart(other, tempo), contentStart(clip, tempo)) &&
    isUpTo(contentEnd(clip, tempo), contentEnd(other, tempo));
  return isWithin && clip.ravoscript === other.ravoscript && valuesEqual(settingsOf(clip), settingsOf(other));
}

/** Whether the other one's notes, or a part of its sound, are in a clip. One note can be the same by chance. */
function goesOnIn(clip: ClipRecord, { asset, audioState, ravoscript }: ClipRecord): boolean {
  if (asset && audioState) {
    const { sourceStartSeconds: start, sourceDurationSeconds: seconds } = clip.audioState ?? audioState;
    const isShared = clipsOverlap(start, seconds, audioState.sourceStartSeconds, audioState.sourceDurationSeconds);
    return clip.asset?.assetId === asset.assetId && isShared;
  }
  const lines = new Set(linesOf(clip.ravoscript));
  const notes = linesOf(ravoscript);
  return notes.length > 0 && notes.every((line) => lines.has(line));
}

/** Whether nothing else was done with the clip's window. */
function isOnlyRoom(
  earlier: ClipRecord,
  mine: ClipRecord | undefined,
  covering: readonly ClipRecord[],
  tempo: ProjectTempo,
): boolean {
  const [room] = roomIn(earlier, covering, tempo, true, "");
  const left = room?.type === "clip.update" ? { ...earlier, ...room.patch } : undefined;
  return covering.length === 1 && (left && mine ? playSamePart(left, mine, tempo) : left === mine);
}

/** Where it would have to be cut in two only now, or to go although only a part of it was to, the user decides. */
function roomIn(
  clip: ClipRecord,
  covering: readonly ClipRecord[],
  tempo: ProjectTempo,
  mayGo: boolean,
  endId: string | undefined,
): readonly ProjectOperation[] {
  const [over] = covering.filter((each) => areOver(each, clip));
  if (!over) return [];
  const ops = buildClearSpanOps([clip], over, { tempo, normalize: String, createClipId: () => endId ?? "" });
  return (ops.length === 1 || endId !== undefined) && (mayGo || ops[0]!.type !== "clip.delete") ? ops : [];
}
