import type { OperationMetadata } from "@corvane/agent";
import {
  type ClipRecord,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  locallyCreatedIds,
  type OperationOf,
  type ProjectOperation,
  recreateMissingOps,
  selectById,
  splitWindow,
  targetsOf,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { type CutOptions, contentStart, lengthOf, playSamePart, setsWindow } from "./carriedCuts.ts";
import { isTrimmed } from "./carriedTrims.ts";
import { cutsOn } from "./cutPieces.ts";
import { leaveTrack } from "./idleOperation.ts";
import { makeAsPart } from "./remadeParts.ts";

export interface CopyOptions extends CutOptions {
  /** See `findLostClips`. */
  readonly lostClips: ReadonlySet<string>;
  readonly undecided: UndecidedClips;
  /** The tracks and clips that waiting entries delete. */
  readonly deletedHere: ReadonlySet<string>;
  /** See `writtenClips`. */
  readonly written: ReadonlySet<string>;
}

/** What the entries do that wait for the user to settle a conflict. */
export interface UndecidedClips {
  readonly made: ReadonlySet<string>;
  /** Cut, or given another length or place. */
  readonly reshaped: ReadonlySet<string>;
}

export function undecidedClips(conflictedOps: readonly ProjectOperation[]): UndecidedClips {
  const reshaping = conflictedOps.filter((op) => setsWindow(op) || op.type === "clip.split");
  return {
    made: locallyCreatedIds(conflictedOps),
    reshaped: new Set(reshaping.flatMap(targetsOf).map(({ id }) => id)),
  };
}

/**
 * A copy is the user's own from the moment when it is made. When others have deleted its original since, or other clips of
 * the track that it was made from, it is made of what it held. A clip counts as there that is `returning`, or that the user
 * still has to decide about.
 */
export function withCopiesOfTheirOwn(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  { lostClips: returning, undecided, deletedHere, written, ...cutOptions }: CopyOptions,
): readonly ProjectOperation[] {
  const made = new Set(ops.flatMap(createdIds));
  const reshaped = new Set(undecided.reshaped);
  /** Copies that are made of what they held: so are those that were made of them. */
  const remade = new Set<string>();
  const cuts = cutsOn(live);
  const isGone = (clipId: string) =>
    ![made, returning, undecided.made].some((ids) => ids.has(clipId)) && !findClip(live, clipId);
  /** Then the copy brings it back, as any new clip does. */
  const isTrackGone = (trackId: string | undefined) =>
    trackId !== undefined && ![made, undecided.made].some((ids) => ids.has(trackId)) && !findTrack(live, trackId);
  const copying = ops.some((op) => copiesIn(op).length > 0) ? readLocalMutationReceipt(metadata) : null;
  /** Whether others have cut or trimmed an original: the copy would lose what they have taken off that. */
  const isOfOtherPart = (op: ProjectOperation) =>
    copiesIn(op).some(([sourceId, copyId]) => {
      const [source, copy] = [findClip(live, sourceId), copying?.revert.afterSnapshots.clips[copyId]];
      return source && copy && !playSamePart(source, copy, live.project.tempo);
    });
  const hasOriginal = (op: ProjectOperation): boolean => {
    switch (op.type) {
      case "clip.duplicate":
        return (
          !remade.has(op.sourceClipId) && !isGone(op.sourceClipId) && !isTrackGone(op.trackId) && !isOfOtherPart(op)
        );
      case "clip.split": {
        const clip = cuts.find(op.clipId);
        if (!clip) {
          if (remade.has(op.clipId)) return false;
          if (!isGone(op.clipId)) return true;
          // Nobody wants one part without the other: the end goes with its clip, unless somebody has written in it. What the
          // agent did can't go without a question.
          const isCutByOthers = selectById(live.clips, cutOptions.piecesOf(op.clipId)).length > 0;
          const isWanted =
            cutOptions.policy === "strict" ||
            isCutByOthers ||
            deletedHere.has(op.clipId) ||
            written.has(op.createdClipId);
          if (!isWanted) made.delete(op.createdClipId);
          return !isWanted;
        }
        // When others have cut it there as well, or before that, its end isn't part of it any more.
        const isCutThere = cuts.isCutThere(clip, op);
        if (isCutThere || reshaped.has(clip.id)) return !isCutThere;
        return cuts.cut(clip, op);
      }
      case "track.duplicate": {
        const sources = Object.keys(op.clipIds);
        const present = live.clips.filter(({ trackId }) => trackId === op.sourceTrackId);
        const lanes = Object.keys(op.automationLaneIds ?? {});
        const presentLanes = (live.automationLanes ?? []).filter(({ trackId }) => trackId === op.sourceTrackId);
        return (
          live.tracks.some(({ id }) => id === op.sourceTrackId) &&
          hasSame(sources, present) &&
          hasSame(lanes, presentLanes) &&
          !isOfOtherPart(op)
        );
      }
      default:
        return true;
    }
  };
  const orphaned = new Set<ProjectOperation>();
  for (const op of ops) {
    if (setsWindow(op)) for (const { id } of targetsOf(op)) reshaped.add(id);
    if (hasOriginal(op)) continue;
    orphaned.add(op);
    for (const id of createdIds(op)) remade.add(id);
  }
  const receipt = orphaned.size > 0 ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { tracks, clips, automationLanes } = receipt.revert.afterSnapshots;
  const held = {
    tracks: Object.values(tracks),
    clips: Object.values(clips),
    automationLanes: Object.values(automationLanes),
  };
  // Of a piece that the entry has deleted again, nothing is left to make, nor to do.
  const isOver = ({ id }: { readonly id: string }) =>
    remade.has(id) && !tracks[id] && !clips[id] && !automationLanes[id];
  const carried = ops.flatMap((op) => {
    if (!orphaned.has(op)) return targetsOf(op).some(isOver) ? [] : [op];
    const ids = createdIds(op);
    const copies = copiesOfStandingClips(live, op, clips);
    const copied = new Set(copies.map(({ newClipId }) => newClipId));
    const left = held.clips.filter(({ id }) => !copied.has(id));
    const pieces =
      op.type === "clip.split" ? inPresentTempo(live, left, receipt.revert.beforeSnapshots.clips[op.clipId]) : left;
    const rest = {
      ...held,
      clips: op.type === "clip.split" ? withoutEndsOfOthers(live, op, pieces, cutOptions) : left,
    };
    const made = ids.filter((id) => !copied.has(id));
    const creations = recreateMissingOps(rest, { tracks: made, clips: made, automationLanes: made });
    return [...(op.type === "clip.split" ? creations.flatMap(makeAsPart) : creations), ...copies];
  });
  // An entry that has nothing left to do still has to do something: the service takes no empty one.
  const [track] = live.tracks;
  return carried.length > 0 || !track ? carried : [leaveTrack(track.id)];
}

/** The clips that the operation copies, each with its copy. */
function copiesIn(op: ProjectOperation): readonly (readonly [sourceId: string, copyId: string])[] {
  if (op.type === "clip.duplicate") return [[op.sourceClipId, op.newClipId]];
  return op.type === "track.duplicate" ? Object.entries(op.clipIds) : [];
}

/**
 * What others have written in the original since, the copy has shown too: whoever deleted the original then relied on that.
 * Only where a clip still takes the same place is there surely room for such a copy.
 */
function copiesOfStandingClips(
  live: EngineProjectSnapshot,
  op: ProjectOperation,
  held: Readonly<Record<string, ClipRecord>>,
): Extract<ProjectOperation, { type: "clip.duplicate" }>[] {
  if (op.type !== "track.duplicate") return [];
  return Object.entries(op.clipIds).flatMap(([sourceClipId, newClipId]) => {
    const [source, copy] = [findClip(live, sourceClipId), held[newClipId]];
    if (!source || !copy || source.asset || source.ravoscript === copy.ravoscript) return [];
    const { startBeat, name } = copy;
    if (source.startBeat !== startBeat || source.lengthBeats !== copy.lengthBeats) return [];
    return [{ type: "clip.duplicate", sourceClipId, newClipId, trackId: op.newTrackId, startBeat, name }];
  });
}

/** The pieces of a sound follow one another sooner or later when others have changed the tempo since it was cut. */
function inPresentTempo(
  { project: { tempo } }: EngineProjectSnapshot,
  pieces: readonly ClipRecord[],
  whole: ClipRecord | undefined,
): readonly ClipRecord[] {
  return pieces.map((piece) =>
    whole && isTrimmed(whole, piece)
      ? { ...piece, startBeat: whole.startBeat + contentStart(piece, tempo) - contentStart(whole, tempo) }
      : piece,
  );
}

/**
 * Others have cut the piece again and deleted its front, or what was before it. Its end is still there, in their own pieces: it
 * would lie over those and sound twice.
 */
function withoutEndsOfOthers(
  live: EngineProjectSnapshot,
  { clipId, createdClipId }: OperationOf<"clip.split">,
  clips: readonly ClipRecord[],
  { piecesOf }: CutOptions,
): readonly ClipRecord[] {
  const { tempo } = live.project;
  const theirs = selectById(live.clips, piecesOf(clipId));
  return clips.map((piece) => {
    if (piece.id !== createdClipId) return piece;
    // In its notes or its sound: where both have moved their parts, these lie apart in the song.
    const startOf = (each: ClipRecord) => contentStart(each, tempo);
    const endOf = (each: ClipRecord) => startOf(each) + lengthOf(each, tempo);
    const ends = theirs.map(startOf).filter((start) => startOf(piece) < start && start < endOf(piece));
    if (ends.length === 0) return piece;
    const splitBeat = piece.startBeat + Math.min(...ends) - startOf(piece);
    const split = splitWindow(piece, splitBeat, tempo, { minimumPieceBeats: 0 });
    if (!split.ok) return piece;
    const { lengthBeats, audioState } = split.left;
    return { ...piece, lengthBeats, ...(audioState && { audioState }) };
  });
}

const hasSame = (ids: readonly string[], entities: readonly { readonly id: string }[]) =>
  ids.length === entities.length && entities.every(({ id }) => ids.includes(id));
