import type { ProjectState, RebasedWork, SavedEntity } from "@corvane/agent";
import { type ClipRecord, clipsOverlap, type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import type { LocalProjectStore } from "../store.ts";
import { contentStart, isAt, isUpTo, lengthOf, originOf, playSamePart } from "./carriedCuts.ts";
import { isMoved } from "./carriedRoom.ts";
import { allConfirmedPieces, piecesOf } from "./cutPieces.ts";

interface Move {
  readonly moved: ClipRecord;
  /** The same clip as it was known here, as others have left it, and as it is now. */
  readonly found: ClipRecord;
  readonly theirs: ClipRecord;
  readonly left: ClipRecord;
}

/** What was moved here apart from others, and plays another part of itself in the new place than it did for whoever moved it. */
export function findChangedMoves(
  store: LocalProjectStore,
  { confirmedSnapshot: known, workingSnapshot }: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">,
  confirmed: EngineProjectSnapshot,
  working: EngineProjectSnapshot,
): Pick<Required<RebasedWork>, "coveredMoves" | "shiftedMoves"> {
  const { tempo } = working.project;
  const moves = workingSnapshot.clips.flatMap((moved): Move[] => {
    const [found, theirs, left] = [known, confirmed, working].map((snapshot) => findClip(snapshot, moved.id));
    if (!found || !theirs || !left || theirs === found) return [];
    return isMoved(found, moved, tempo) ? [{ moved, found, theirs, left }] : [];
  });
  /** Others have put something over a part of it. That part is cut off here, too, where nothing lies over it. */
  function isCovered({ moved, found, theirs, left }: Move): boolean {
    if (playSamePart(found, theirs, tempo) || isUpTo(lengthOf(moved, tempo), lengthOf(left, tempo))) return false;
    // A part that had been cut off it before can be put over it as any other clip.
    const isNew = (id: string) => !findClip(known, id);
    const own = new Set([found.id, ...piecesOf(found.id, allConfirmedPieces(store, known.projectId), isNew)]);
    // They may have moved it, too: before they did that, or what they had left of it.
    const places = [found, { ...theirs, startBeat: originOf(theirs, tempo) + contentStart(found, tempo) }];
    return confirmed.clips.some((over) => {
      const before = findClip(known, over.id);
      const isPlaced = before?.startBeat !== over.startBeat || before.trackId !== over.trackId;
      const isOver = (place: ClipRecord) =>
        over.trackId === place.trackId &&
        clipsOverlap(over.startBeat, over.lengthBeats, place.startBeat, lengthOf(found, tempo));
      return isPlaced && !own.has(over.id) && places.some(isOver);
    });
  }
  /**
   * Something had been put over its front before, and others have moved it, too: that covers another part of it there, so that
   * all of it plays earlier or later.
   */
  const isShifted = ({ moved, found, theirs, left }: Move) =>
    !isAt(theirs.startBeat, found.startBeat) &&
    isAt(left.startBeat, moved.startBeat) &&
    !isAt(contentStart(left, tempo), contentStart(moved, tempo));
  const named = (isMeant: (move: Move) => boolean) =>
    moves.filter(isMeant).map(({ moved: { id, name } }): SavedEntity => ({ id, name }));
  return { coveredMoves: named(isCovered), shiftedMoves: named(isShifted) };
}
