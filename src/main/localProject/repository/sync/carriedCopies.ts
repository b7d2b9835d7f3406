import type { OperationMetadata } from "@corvane/agent";
import {
  type AutomationLaneRecord,
  type ClipRecord,
  cloneAudioStateWithoutCrossfade,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  hasSameSound,
  locallyCreatedIds,
  type OperationOf,
  type ProjectOperation,
  recreateMissingOps,
  selectById,
  splitWindow,
  type TrackRecord,
  targetsOf,
  valuesEqual,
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
 * A copy is the user's own from the moment when it is made. When others have deleted its original since, or have changed the
 * track that it was made from or what lies on that, it is made of what it held. A clip counts as there that is `returning`,
 * or that the user still has to decide about.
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
  const isCopying = ops.some(({ type }) => type === "clip.duplicate" || type === "track.duplicate");
  const copying = isCopying ? readLocalMutationReceipt(metadata) : null;
  /** Whether others have cut or trimmed an original: the copy would lose what they have taken off that. */
  const isOfOtherPart = (op: ProjectOperation) =>
    copiesIn(op).some(([sourceId, copyId]) => {
      const [source, copy] = [findClip(live, sourceId), copying?.revert.afterSnapshots.clips[copyId]];
      if (!source || !copy) return false;
      const isRewritten = op.type === "track.duplicate" && !hasSameContent(source, copy);
      return isRewritten || !playSamePart(source, copy, live.project.tempo);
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
        const [source, copy] = [
          findTrack(live, op.sourceTrackId),
          copying?.revert.afterSnapshots.tracks[op.newTrackId],
        ];
        return (
          source !== undefined &&
          (!copy || isHeardAs(source, copy)) &&
          hasSame(sources, present) &&
          hasSame(lanes, presentLanes) &&
          presentLanes.every((lane) => {
            const copied = copying?.revert.afterSnapshots.automationLanes[op.automationLaneIds?.[lane.id] ?? ""];
            return !copied || hasSameMoves(lane, copied);
          }) &&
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
    const remake = (all: Parameters<typeof recreateMissingOps>[0]) =>
      recreateMissingOps(all, { tracks: ids, clips: ids, automationLanes: ids });
    if (op.type !== "clip.split") return remake(held);
    const pieces = inPresentTempo(live, held.clips, receipt.revert.beforeSnapshots.clips[op.clipId]);
    return remake({ ...held, clips: withoutEndsOfOthers(live, op, pieces, cutOptions) }).flatMap(makeAsPart);
  });
  // An entry that has nothing left to do still has to do something: the service takes no empty one.
  const [track] = live.tracks;
  return carried.length > 0 || !track ? carried : [leaveTrack(track.id)];
}

/** Whether others have changed a track that the waiting operations copy, or what lies on it. */
export function mustKeepCopiedTracks(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  return operations.some((op) => {
    if (op.type !== "track.duplicate") return false;
    const [earlier, later] = [findTrack(before, op.sourceTrackId), findTrack(after, op.sourceTrackId)];
    if (earlier && later && earlier !== later && !isHeardAs(earlier, later)) return true;
    const lanes = new Map(before.automationLanes?.map((lane) => [lane.id, lane]));
    const isMovedAnew = after.automationLanes?.some((lane) => {
      const known = op.automationLaneIds?.[lane.id] && lanes.get(lane.id);
      return known && known !== lane && !hasSameMoves(known, lane);
    });
    if (isMovedAnew) return true;
    return Object.keys(op.clipIds).some((id) => {
      const [known, clip] = [findClip(before, id), findClip(after, id)];
      return known && clip && known !== clip && !hasSameContent(known, clip);
    });
  });
}

/** Whether the two have the same instrument, effects and place in the mix. */
function isHeardAs(track: TrackRecord, other: TrackRecord): boolean {
  const settingsOf = ({ effects = {}, volume, pan, muted, solo }: TrackRecord) => [effects, volume, pan, muted, solo];
  return hasSameSound(track, other) && valuesEqual(settingsOf(track), settingsOf(other));
}

const hasSameMoves = (lane: AutomationLaneRecord, other: AutomationLaneRecord): boolean =>
  lane.enabled === other.enabled && valuesEqual(lane.points, other.points);

/** A copy goes into no crossfade. */
function hasSameContent(clip: ClipRecord, other: ClipRecord): boolean {
  const [state, otherState] = [clip, other].map(({ audioState }) => cloneAudioStateWithoutCrossfade(audioState));
  return clip.startBeat === other.startBeat && clip.ravoscript === other.ravoscript && valuesEqual(state, otherState);
}

/** The clips that the operation copies, each with its copy. */
function copiesIn(op: ProjectOperation): readonly (readonly [sourceId: string, copyId: string])[] {
  if (op.type === "clip.duplicate") return [[op.sourceClipId, op.newClipId]];
  return op.type === "track.duplicate" ? Object.entries(op.clipIds) : [];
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
