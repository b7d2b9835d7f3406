import {
  type HistoryRestoreRequest,
  type LocalProjectOperation,
  normalizeHistoryMeter,
  notesWrittenBy,
} from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  type ClipRecord,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  type ProjectOperation,
  type ProjectTempo,
  selectById,
  splitWindow,
  valuesEqual,
} from "@corvane/project-ops";
import { type LocalMutationReceipt, readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { withoutClips } from "../edits/lostSounds.ts";
import { isResolvedCommand } from "../edits/resolvedCommandTally.ts";
import type { LocalProjectStore } from "../store.ts";
import { afterOps, contentEnd, contentStart, isUpTo, lengthOf, originOf, soundSettings } from "./carriedCuts.ts";
import { isAbout } from "./carriedEnds.ts";
import { withNotesBeside } from "./carriedNotes.ts";
import { leaveTrack } from "./idleOperation.ts";
import { deletedIds } from "./keptWork.ts";
import { isFrontOf } from "./movedFronts.ts";
import { linesOf, shownLines } from "./noteLines.ts";
import { isEndOf } from "./ownTrack.ts";
import { haveSameContent } from "./remadeParts.ts";
import { rewriteEntry } from "./rewrittenEntries.ts";

// Somebody takes the deletion of a piece back that others have joined to its clip again: all of it is there already, and would
// sound twice.

/** The clip that shows all that the piece would, where it would: it begins earlier, since the piece was cut off it. */
export const findShowing = (snapshot: EngineProjectSnapshot, piece: ClipRecord): ClipRecord | undefined =>
  findShowingFrom(snapshot, piece, piece.startBeat - AUDIO_CLIP_BEAT_EPSILON);

/** The same where others have trimmed off all that lay before the piece. An empty clip shows nothing. */
function findTrimmed(snapshot: EngineProjectSnapshot, piece: ClipRecord): ClipRecord | undefined {
  const isHeard = piece.asset !== undefined || linesOf(piece.ravoscript).length > 0;
  return isHeard ? findShowingFrom(snapshot, piece, piece.startBeat + AUDIO_CLIP_BEAT_EPSILON) : undefined;
}

function findShowingFrom(
  { clips, project: { tempo } }: EngineProjectSnapshot,
  piece: ClipRecord,
  latestBeat: number,
): ClipRecord | undefined {
  const endOf = (clip: ClipRecord) => clip.startBeat + lengthOf(clip, tempo);
  const origin = originOf(piece, tempo);
  return clips.find(
    (clip) =>
      clip.trackId === piece.trackId &&
      clip.asset?.assetId === piece.asset?.assetId &&
      clip.startBeat < latestBeat &&
      endOf(clip) > endOf(piece) - AUDIO_CLIP_BEAT_EPSILON &&
      Math.abs(originOf(clip, tempo) - origin) < AUDIO_CLIP_BEAT_EPSILON &&
      valuesEqual(soundSettings(clip), soundSettings(piece)) &&
      new Set(linesOf(piece.ravoscript)).isSubsetOf(new Set(linesOf(clip.ravoscript))),
  );
}

/** The steps without the clips of which all is there already, and how many those are. */
export function withoutShownClips<
  Steps extends { readonly bases: readonly HistoryStepBasis[]; direction: "undo" | "redo" },
>(live: EngineProjectSnapshot, steps: Steps): { readonly step: Steps; readonly shownCount: number } {
  const shown = new Set<string>();
  for (const { before, after } of steps.bases) {
    const [from, to] = steps.direction === "undo" ? [after, before] : [before, after];
    const returning: ClipRecord[] = [];
    for (const clip of Object.values(to.clips)) {
      if (from.clips[clip.id] || findClip(live, clip.id)) continue;
      const showing = findShowing(live, clip) ?? findTrimmed(live, clip);
      const isShown = showing && !from.clips[showing.id] && !to.clips[showing.id];
      // Where others have trimmed off all that lay before a cut, both of its parts have become the same.
      if (isShown || findTrimmed({ ...live, clips: returning }, clip)) shown.add(clip.id);
      else returning.push(clip);
    }
  }
  if (shown.size === 0) return { step: steps, shownCount: 0 };
  const bases = steps.bases.map((basis) => {
    return { ...basis, before: withoutClips(basis.before, shown), after: withoutClips(basis.after, shown) };
  });
  return { step: { ...steps, bases }, shownCount: shown.size };
}

/** Notes that are in two clips, since one was cut off the other, are taken for what they are: the same. */
export function withNotesShownElsewhere<Request extends HistoryRestoreRequest>(
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const isUndo = request.direction === "undo";
  const bases = request.bases.map((basis) =>
    withShownNotes(live, isUndo ? withNotesOfPart(live, basis) : basis, isUndo),
  );
  // A later step that is undone along may have written the clip anew, and takes that back.
  return { ...request, bases: isUndo && bases.length === 1 ? bases.map((basis) => withOnlyNotes(live, basis)) : bases };
}

/**
 * A clip was written anew since its end was cut off, also where it doesn't show that: notes that only the end still has keep it when
 * the cut is undone. They would be gone.
 */
function withOnlyNotes(live: EngineProjectSnapshot, basis: HistoryStepBasis): HistoryStepBasis {
  const [before, after] = [basis.before.clips, basis.after.clips];
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  const ends = Object.values(after).flatMap((end) => {
    const whole = before[end.id] ? undefined : Object.values(before).find((clip) => isEndOf(end, clip, after[clip.id]));
    const [clip, piece] = [findClip(live, whole?.id ?? ""), findClip(live, end.id)];
    if (!clip || !piece) return [];
    const lost = new Set(linesOf(after[clip.id]!.ravoscript)).difference(new Set(linesOf(clip.ravoscript)));
    const isOnlyThere = lost.size > 0 && shownLines(piece, meter).some((line) => lost.has(line));
    return isOnlyThere ? [[end.id, { ...end, ravoscript: "" }] as const] : [];
  });
  if (ends.length === 0) return basis;
  return { ...basis, after: { ...basis.after, clips: { ...after, ...Object.fromEntries(ends) } } };
}

/** Notes were written in a part that others have joined to the rest of its clip again: only what was heard there is taken back. */
function withNotesOfPart(live: EngineProjectSnapshot, basis: HistoryStepBasis): HistoryStepBasis {
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  const [before, after] = [{ ...basis.before.clips }, { ...basis.after.clips }];
  for (const part of Object.values(after)) {
    const [was, clip] = [before[part.id], findClip(live, part.id)];
    if (!was || !clip || clip.lengthBeats <= Math.max(was.lengthBeats, part.lengthBeats)) continue;
    const beside = new Set(linesOf(part.ravoscript)).difference(new Set(shownLines(part, meter)));
    // Somebody may only have made it longer: then its hidden notes were changed along.
    if (!beside.isDisjointFrom(new Set(linesOf(clip.ravoscript)))) continue;
    const asHeard = (side: ClipRecord) => {
      return { ...side, ravoscript: withNotesBeside(part, clip.ravoscript, side.ravoscript, meter) };
    };
    [before[part.id], after[part.id]] = [asHeard(was), asHeard(part)];
  }
  return { ...basis, before: { ...basis.before, clips: before }, after: { ...basis.after, clips: after } };
}

/**
 * What others have written in a piece since, and the clip that it was cut off has as well, doesn't keep the piece when the cut
 * is undone. What they have deleted there, and the clip still has, does: it would be back.
 */
function withShownNotes(live: EngineProjectSnapshot, basis: HistoryStepBasis, isUndo: boolean): HistoryStepBasis {
  const [from, to] = isUndo ? [basis.after, basis.before] : [basis.before, basis.after];
  const linesIn = (id: string) => linesOf(findClip(live, id)?.ravoscript ?? "");
  const staying = Object.keys(from.clips).filter((id) => to.clips[id]);
  const pieces = Object.values(from.clips).flatMap((piece) => {
    const text = to.clips[piece.id] ? undefined : findClip(live, piece.id)?.ravoscript;
    if (text === undefined || text === piece.ravoscript) return [];
    const lines = new Set(linesOf(text));
    const deleted = new Set(linesOf(piece.ravoscript)).difference(lines);
    const isElsewhere = staying
      .map((id) => new Set(linesIn(id)))
      .some((all) => lines.isSubsetOf(all) && deleted.isDisjointFrom(all));
    return isElsewhere ? [[piece.id, { ...piece, ravoscript: text }] as const] : [];
  });
  if (pieces.length === 0) return basis;
  const side = { ...from, clips: { ...from.clips, ...Object.fromEntries(pieces) } };
  return isUndo ? { ...basis, after: side } : { ...basis, before: side };
}

/**
 * The same for such an undo that still waits: whether there was one. Who goes on with both parts of the clip has it cut again. So
 * has who cut it while others had deleted it, for whom the piece was to be made of what it held.
 */
export function leaveShownPieces(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
): boolean {
  const cutAgain = new Map<ClipRecord, readonly ClipRecord[]>();
  const isFound = pending.map(({ id, ops, metadata }, place) => {
    const receipt = ops.some(({ type }) => type === "clip.create") ? readLocalMutationReceipt(metadata) : null;
    if (!receipt) return false;
    const rest = ops.flatMap((op, index): readonly ProjectOperation[] => {
      // What an earlier plan has trimmed off is planned anew.
      const next = op.type === "clip.update" ? ops[index + 1] : undefined;
      if (op.type === "clip.update" && next?.type === "clip.create" && isFrontOf(next.clip.id, op.clipId)) return [];
      const made = op.type === "clip.create" ? receipt.revert.afterSnapshots.clips[op.clip.id] : undefined;
      if (op.type !== "clip.create" || !made || findClip(confirmed, made.id)) return [op];
      const piece = { ...made, ...op.clip };
      // Others had trimmed it off, and have taken that back since.
      const whole = confirmed.clips.find((clip) => haveSameContent(clip, piece) && isFrontOf(piece.id, clip.id));
      if (whole) return [...trimOff(whole, piece, confirmed.project.tempo), op];
      const showing =
        findShowing(confirmed, piece) ??
        (isResolvedCommand(metadata) ? undefined : findCutClip(confirmed, piece, receipt));
      if (!showing || ops.some(isAbout(showing))) return [op];
      const earlier = pending.slice(0, place).flatMap((each) => each.ops);
      // What was cut off a clip that only waits here is no part of theirs, even if they have made the same one there.
      const { beforeSnapshots, afterSnapshots } = receipt.revert;
      const cutHere = selectById(Object.values(beforeSnapshots.clips), earlier.flatMap(createdIds));
      if (cutHere.some((clip) => isEndOf(made, clip, afterSnapshots.clips[clip.id]))) return [op];
      // It may be deleted here before, alone or with its track.
      // One by one: others may have taken the place of what else an entry makes.
      const found = earlier.reduce((reached, each) => afterOps(reached, [each]), confirmed);
      const present = findClip(found, showing.id);
      // Or its end was cut off before, and the piece off that.
      const { tempo } = confirmed.project;
      if (!present || !isUpTo(contentEnd(piece, tempo), contentEnd(present, tempo))) return [op];
      const later = pending.slice(place + 1).flatMap((each) => each.ops);
      // Cut off again, it would take more along than the piece had.
      if (!isResolvedCommand(metadata) && deletedIds(later).has(piece.id)) return [op];
      const isNeeded =
        !isResolvedCommand(metadata) ||
        later.some((each) => isPlacing(showing)(each) || JSON.stringify(each).includes(piece.id));
      if (!isNeeded) return [];
      const others = cutAgain.get(showing) ?? [];
      cutAgain.set(showing, [...others, piece]);
      return [cutOff([showing, ...others], piece, confirmed.project.tempo)];
    });
    if (valuesEqual(rest, ops)) return false;
    rewriteEntry(store, id, rest.length > 0 ? rest : [leaveTrack(confirmed.tracks[0]!.id)]);
    return true;
  });
  return isFound.includes(true);
}

/** Whether others have brought a clip back of which a waiting operation makes a part anew. */
export function mustLeaveShownPieces(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const made = operations.flatMap((op) => (op.type === "clip.create" ? op.clip : []));
  if (made.length === 0) return false;
  const isMet = (clip: ClipRecord) => {
    const earlier = findClip(before, clip.id);
    const isPart = (piece: (typeof made)[number]) =>
      haveSameContent(piece, clip) && (!earlier || isFrontOf(piece.id ?? "", clip.id));
    return earlier !== clip && made.some(isPart);
  };
  return after.clips.some(isMet);
}

/** Whether it does more with the clip than writing in it. */
const isPlacing = (clip: ClipRecord) => (op: ProjectOperation) => isAbout(clip)(op) && !notesWrittenBy(op);

/** The clip off which an entry has cut the piece, where others have brought all of it back elsewhere since. */
function findCutClip(
  confirmed: EngineProjectSnapshot,
  piece: ClipRecord,
  { revert: { beforeSnapshots, afterSnapshots } }: LocalMutationReceipt,
): ClipRecord | undefined {
  const { tempo } = confirmed.project;
  const start = contentStart(piece, tempo);
  const isCutThere = ({ id }: ClipRecord) => {
    const left = afterSnapshots.clips[id];
    return id !== piece.id && (!left || isUpTo(contentEnd(left, tempo), start));
  };
  const sources = Object.values(beforeSnapshots.clips).filter(isCutThere);
  return selectById(
    confirmed.clips,
    sources.map(({ id }) => id),
  ).find(
    (clip) =>
      haveSameContent(clip, piece) &&
      contentStart(clip, tempo) < start &&
      isUpTo(contentEnd(piece, tempo), contentEnd(clip, tempo)),
  );
}

/** The front of a clip, where that shows it again. */
function trimOff(whole: ClipRecord, front: ClipRecord, tempo: ProjectTempo): readonly ProjectOperation[] {
  const window = { ...whole, lengthBeats: lengthOf(whole, tempo) };
  const split = splitWindow(window, originOf(whole, tempo) + contentEnd(front, tempo), tempo, { minimumPieceBeats: 0 });
  if (!split.ok) return [];
  const { audioState, contentOffsetBeats, ...place } = split.right;
  const shown = audioState ? { audioState } : { contentOffsetBeats };
  return [{ type: "clip.update", clipId: whole.id, patch: { ...place, ...shown } }];
}

/** Off the part of the clip that lies before it. */
function cutOff(parts: readonly ClipRecord[], piece: ClipRecord, tempo: ProjectTempo): ProjectOperation {
  const start = contentStart(piece, tempo);
  const before = parts.filter((part) => contentStart(part, tempo) < start);
  const last = before.reduce((one, other) => (contentStart(other, tempo) > contentStart(one, tempo) ? other : one));
  const splitBeat = originOf(last, tempo) + start;
  return { type: "clip.split", clipId: last.id, splitBeat, createdClipId: piece.id, rightClipName: piece.name };
}
