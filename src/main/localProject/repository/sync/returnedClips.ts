import {
  normalizeHistoryMeter,
  notesWrittenBy,
  type OperationMetadata,
  type ProjectState,
  reencodeNotes,
  type SavedEntity,
} from "@corvane/agent";
import {
  type ClipRecord,
  clipsOverlap,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  locallyCreatedIds,
  type OperationOf,
  type ProjectOperation,
  recreateMissingOps,
  targetsOf,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { isResolvedCommand } from "../edits/resolvedCommandTally.ts";
import { isAt } from "./carriedCuts.ts";
import {
  FOUND_CLIPS_METADATA_KEY,
  type FoundClips,
  readNotesMade,
  setsMeter,
  type WaitingEntry,
} from "./carriedNotes.ts";
import { areOver } from "./carriedRoom.ts";
import { piecesIn, withSources } from "./cutPieces.ts";
import { leaveTrack } from "./idleOperation.ts";
import { deletedIds } from "./keptWork.ts";

/** A change of meter writes every clip's text, and no new note. */
const opsWithNewNotes = (pending: readonly WaitingEntry[]) =>
  pending.flatMap((entry) => (entry.ops.some(setsMeter) ? [] : entry.ops));

/** The clips that the entries write notes in, and those that these were cut off. */
export function writtenClips(pending: readonly WaitingEntry[]): ReadonlySet<string> {
  const ops = opsWithNewNotes(pending);
  const written = ops.flatMap((op) => notesWrittenBy(op)?.clipId ?? []);
  return withSources(written, ops);
}

/** The clips that others have deleted while waiting entries write notes in them, or in what they cut off them. */
export function findLostClips(
  confirmed: EngineProjectSnapshot,
  former: EngineProjectSnapshot,
  pending: readonly WaitingEntry[],
  conflictedOps: readonly ProjectOperation[],
  piecesOf: (clipId: string) => readonly string[],
): ReadonlySet<string> {
  const ops = opsWithNewNotes(pending);
  const present = new Set(confirmed.clips.map(({ id }) => id));
  const missing = new Set(ops.flatMap((op) => notesWrittenBy(op)?.clipId ?? []).filter((id) => !present.has(id)));
  if (missing.size === 0) return missing;
  // Notes that only went along into others' piece of a clip are still in that.
  const known = pending.map(({ metadata }) => readNotesMade(metadata)?.after);
  const written = new Set(
    [...missing].filter((id) =>
      known.some((clips, index) => {
        return clips ? clips[id] : pending[index]!.ops.some((op) => notesWrittenBy(op)?.clipId === id);
      }),
    ),
  );
  // Whoever cuts a clip and writes in its end means to keep all of it.
  for (const { id, sourceId } of piecesIn(ops).toReversed()) {
    if (written.has(id) && !piecesOf(sourceId).some((pieceId) => present.has(pieceId))) written.add(sourceId);
  }
  const deleted = deletedIds(ops);
  // The undo of a deletion about which the user still has to decide may come to nothing, together with that.
  const made = locallyCreatedIds([...ops, ...conflictedOps]).difference(deletedIds(conflictedOps));
  const shown = former.clips.filter(
    ({ id, trackId }) => written.has(id) && !made.has(id) && !deleted.has(id) && !deleted.has(trackId),
  );
  return new Set(shown.map(({ id }) => id));
}

/**
 * The clips, and parts cut off them, that were moved here while others have deleted them to put something new in their former place:
 * nothing is in their way where they are now. Each is where it was moved to first, for the waiting entries move it on from there.
 */
export function findCoveredMoves(
  confirmed: EngineProjectSnapshot,
  { confirmedSnapshot: seen, workingSnapshot: shown }: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">,
  pending: readonly WaitingEntry[],
): readonly ClipRecord[] {
  const present = new Set(confirmed.clips.map(({ id }) => id));
  const ops = pending.flatMap((entry) => entry.ops);
  return seen.clips.flatMap((earlier) => {
    if (present.has(earlier.id)) return [];
    const isNewThere = (clip: ClipRecord) =>
      !seen.clips.some((former) => former.id === clip.id && areOver(former, earlier));
    if (!confirmed.clips.some((clip) => areOver(clip, earlier) && isNewThere(clip))) return [];
    const isFree = (clip: ClipRecord) =>
      !areOver(clip, earlier) && !confirmed.clips.some((other) => areOver(other, clip));
    const parts = shown.clips.filter(({ id }) => !present.has(id) && withSources([id], ops).has(earlier.id));
    return parts.filter(isFree).map((mine) => {
      const way = pending.flatMap(
        ({ metadata }) => readLocalMutationReceipt(metadata)?.revert.afterSnapshots.clips[mine.id] ?? [],
      );
      return way.find(isFree) ?? mine;
    });
  });
}

/**
 * The last state of what others have deleted, with the whole of the lost clips that they had cut before and of which they have
 * deleted all parts: who writes in such a clip has seen that.
 */
export function withWholeClips(
  lastSeen: EngineProjectSnapshot,
  former: EngineProjectSnapshot,
  confirmed: EngineProjectSnapshot,
  lostClips: ReadonlySet<string>,
  piecesOf: (clipId: string) => readonly string[],
): EngineProjectSnapshot {
  if (lostClips.size === 0) return lastSeen;
  const clips = lastSeen.clips.map((clip) => {
    const whole = lostClips.has(clip.id) ? findClip(former, clip.id) : undefined;
    if (!whole || clip.asset || !isBeginningOf(clip, whole)) return clip;
    const pieces = piecesOf(clip.id);
    const isInTheWay = ({ id, trackId, startBeat, lengthBeats }: ClipRecord) =>
      pieces.includes(id) ||
      (trackId === clip.trackId && clipsOverlap(startBeat, lengthBeats, whole.startBeat, whole.lengthBeats));
    const isBack = pieces.length > 0 && !confirmed.clips.some(isInTheWay);
    return isBack ? { ...clip, lengthBeats: whole.lengthBeats } : clip;
  });
  return { ...lastSeen, clips };
}

const isBeginningOf = (clip: ClipRecord, whole: ClipRecord): boolean =>
  clip.trackId === whole.trackId &&
  clip.startBeat === whole.startBeat &&
  clip.contentOffsetBeats === whole.contentOffsetBeats &&
  clip.lengthBeats < whole.lengthBeats;

export interface ReturnOptions {
  /** The project before the deletion arrived. */
  readonly former: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot"> | undefined;
  /** See `findLostClips`. */
  readonly lostClips: ReadonlySet<string>;
  /** See `findCoveredMoves`: they come back where they are now. */
  readonly coveredMoves: readonly ClipRecord[];
  /** The tracks and clips that waiting entries delete. */
  readonly deletedHere: ReadonlySet<string>;
  /** See `findUncutPieces`. */
  readonly uncut: ReadonlyMap<string, { readonly clipId: string }>;
}

interface WithReturnedClips {
  readonly ops: readonly ProjectOperation[];
  readonly clips: readonly ClipRecord[];
  readonly news: readonly SavedEntity[];
}

/**
 * Somebody writes in a clip while another person deletes it. The notes exist nowhere else, so the clip comes back for them,
 * with those that it had. By the next time it may be there already: its deletion was undone, or somebody else's notes have
 * brought it back. Then only the notes are still to be written.
 */
export function returnClipsFor(
  live: EngineProjectSnapshot,
  given: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  { former, lostClips, coveredMoves, deletedHere, uncut }: ReturnOptions,
): WithReturnedClips {
  const apart = partsMovedApart(live, given, metadata, coveredMoves);
  const ops = withoutTakenPlaces(live, apart.ops, metadata, coveredMoves);
  const deleted = new Set(ops.flatMap((op) => (op.type === "clip.delete" ? op.clipId : [])));
  const creations = ops.filter((op) => op.type === "clip.create").map(({ clip }) => clip.id);
  const receipt = creations.length > 0 ? readLocalMutationReceipt(metadata) : null;
  const known = receipt?.revert.beforeSnapshots.clips ?? {};
  const wasDeletedHere = ({ id, trackId }: { id: string; trackId: string }) =>
    deletedHere.has(id) || deletedHere.has(trackId);
  const isReturning = (clip: { id: string; trackId: string }) => Object.hasOwn(known, clip.id) || wasDeletedHere(clip);

  const clips: ClipRecord[] = [...apart.parts];
  const findFormer = (id: string) => {
    const found = former && formerClip(former, id, live, metadata);
    if (!found) return undefined;
    const { trackId, startBeat } = coveredMoves.find((clip) => clip.id === id) ?? found;
    const clip = { ...found, trackId, startBeat };
    clips.push(clip);
    return clip;
  };
  const standing = ops.flatMap((op) => {
    if (op.type !== "clip.create" || deleted.has(op.clip.id)) return [op];
    const isStanding = findClip(live, op.clip.id) !== undefined;
    const isPiece = !!op.clip.contentOffsetBeats && !op.clip.asset;
    if (!isReturning(op.clip)) return isStanding && (isPiece || isResolvedCommand(metadata)) ? notesOf(op) : [op];
    if (isStanding) return [];
    // It keeps the place that it was given when it came back.
    // Whoever takes their own deletion back has its last notes, which the others may not have got yet.
    const { ravoscript } = (wasDeletedHere(op.clip) ? undefined : findFormer(op.clip.id)) ?? op.clip;
    return [{ ...op, clip: { ...op.clip, ravoscript } }];
  });
  const made = new Set(standing.flatMap(createdIds));
  const needed = standing.flatMap(targetsOf).filter(({ kind, id }) => kind === "clip" && lostClips.has(id));
  const isBack = (id: string) => findClip(live, id) ?? findClip({ clips: apart.parts }, id);
  const missing = [...new Set(needed.map(({ id }) => id))].filter((id) => !made.has(id) && !isBack(id));
  const returning = [...apart.parts, ...missing.flatMap((id) => findFormer(id) ?? [])];
  const ids = { tracks: [], clips: returning.map(({ id }) => id), automationLanes: [] };
  const back = returning.flatMap(
    (clip) =>
      cutOffAgain(clip, findClip(live, uncut.get(clip.id)?.clipId ?? "")) ??
      recreateMissingOps({ tracks: [], clips: [clip] }, ids),
  );
  const [first] = creations;
  const rest = standing.length > 0 || !first ? standing : [leaveTrack(findClip(live, first)!.trackId)];
  const news = returning.map(({ id, name }) => ({ id, name }));
  return { ops: [...back, ...rest], clips, news };
}

/**
 * A clip was cut here before its parts were moved. The rest comes along with its beginning: it would be nowhere once the others have
 * taken back what lies over it. Where that has no room, or only the end was moved, this comes back alone.
 */
function partsMovedApart(
  live: EngineProjectSnapshot,
  given: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  moved: readonly ClipRecord[],
): { readonly ops: readonly ProjectOperation[]; readonly parts: readonly ClipRecord[] } {
  const parts: ClipRecord[] = [];
  const ops = given.flatMap((op): readonly ProjectOperation[] => {
    if (op.type !== "clip.split") return [op];
    const own = moved.filter(({ id }) => id === op.clipId || id === op.createdClipId);
    if (own.length === 0 || findClip(live, op.clipId)) return [op];
    const { beforeSnapshots, afterSnapshots } = readLocalMutationReceipt(metadata)?.revert ?? {};
    const whole = beforeSnapshots?.clips[op.clipId];
    const first = findClip({ clips: own }, op.clipId);
    if (!whole) return [op];
    const room = first && { ...first, lengthBeats: whole.lengthBeats };
    if (room && !live.clips.some((clip) => areOver(clip, room))) return [op];
    parts.push(...own.map(({ id, trackId, startBeat }) => ({ ...afterSnapshots!.clips[id]!, trackId, startBeat })));
    return [];
  });
  return { ops, parts };
}

/**
 * On their way to where they are now, the moved clips may have been where others have put something: they leave that place out. One
 * that was cut in its former place is cut there.
 */
function withoutTakenPlaces(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  moved: readonly ClipRecord[],
): readonly ProjectOperation[] {
  if (moved.length === 0) return ops;
  const found = readLocalMutationReceipt(metadata)?.revert.beforeSnapshots.clips ?? {};
  return ops.map((op) => {
    const last = "clipId" in op ? moved.find(({ id }) => id === op.clipId) : undefined;
    const before = last && found[last.id];
    if (!before) return op;
    if (op.type === "clip.split" && !findClip(live, last.id)) {
      return { ...op, splitBeat: op.splitBeat + last.startBeat - before.startBeat };
    }
    const place = op.type === "clip.move" ? op : op.type === "clip.update" ? op.patch : {};
    if (place.startBeat === undefined && place.trackId === undefined) return op;
    const there = { ...before, ...place };
    if (!live.clips.some((clip) => clip.id !== last.id && areOver(clip, there))) return op;
    const free = { trackId: last.trackId, startBeat: last.startBeat };
    return op.type === "clip.update" ? { ...op, patch: { ...op.patch, ...free } } : { ...op, ...free };
  });
}

/** Others have undone the cut that made the piece: made anew, it would lie over its clip, or sound twice. */
function cutOffAgain(piece: ClipRecord, whole: ClipRecord | undefined): readonly ProjectOperation[] | undefined {
  const beats = whole ? piece.contentOffsetBeats - whole.contentOffsetBeats : 0;
  if (!whole || beats <= 0 || !isAt(beats + piece.lengthBeats, whole.lengthBeats)) return undefined;
  const { id, name, trackId, startBeat } = piece;
  const splitBeat = whole.startBeat + beats;
  const cut = { type: "clip.split", clipId: whole.id, splitBeat, createdClipId: id, rightClipName: name } as const;
  const isInPlace = trackId === whole.trackId && isAt(startBeat, splitBeat);
  return isInPlace ? [cut] : [cut, { type: "clip.update", clipId: id, patch: { trackId, startBeat } }];
}

/** Somebody else has brought it back before: their notes have, or they have taken back that they had deleted the same piece. */
function notesOf({ clip: { id, ravoscript } }: OperationOf<"clip.create">): readonly ProjectOperation[] {
  return ravoscript ? [{ type: "clip.update", clipId: id, patch: { ravoscript } }] : [];
}

/**
 * As the others had it last, for the waiting entries do the rest; its notes in the meter of today. Once the deletion has been
 * taken in, only the entry itself still knows that: what the user sees has the entries' notes already.
 */
function formerClip(
  { confirmedSnapshot, workingSnapshot }: NonNullable<ReturnOptions["former"]>,
  id: string,
  live: EngineProjectSnapshot,
  metadata: OperationMetadata | undefined,
): ClipRecord | undefined {
  const meterOf = ({ project }: EngineProjectSnapshot) => normalizeHistoryMeter(project.timeSignature);
  const inMeterOfToday = (clip: ClipRecord | undefined, meter: string) =>
    clip && { ...clip, ravoscript: reencodeNotes(clip.ravoscript, meter, meterOf(live)) };
  const found = metadata?.[FOUND_CLIPS_METADATA_KEY] as FoundClips | undefined;
  const made = readNotesMade(metadata);
  return (
    inMeterOfToday(findClip(confirmedSnapshot, id), meterOf(confirmedSnapshot)) ??
    (found && inMeterOfToday(found.clips[id], found.meter)) ??
    (made && inMeterOfToday(made.before[id], made.meter.before)) ??
    inMeterOfToday(findClip(workingSnapshot, id), meterOf(workingSnapshot))
  );
}
