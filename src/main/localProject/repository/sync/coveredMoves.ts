import type { ProjectState, SavedEntity } from "@corvane/agent";
import { type ClipRecord, clipsOverlap, type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import type { LocalProjectStore } from "../store.ts";
import { contentStart, isAt, isUpTo, lengthOf, originOf, playSamePart } from "./carriedCuts.ts";
import { allConfirmedPieces, piecesOf } from "./cutPieces.ts";

/**
 * The clips that were moved here, while others have put something over a part of them in the former place. That part is cut off
 * in the new place, too, where nothing lies over it.
 */
export function findCoveredMoves(
  store: LocalProjectStore,
  { confirmedSnapshot: known, workingSnapshot }: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">,
  confirmed: EngineProjectSnapshot,
  working: EngineProjectSnapshot,
): readonly SavedEntity[] {
  const { tempo } = working.project;
  return workingSnapshot.clips.flatMap((moved) => {
    const [found, theirs, left] = [known, confirmed, working].map((snapshot) => findClip(snapshot, moved.id));
    if (!found || !theirs || !left || theirs === found || playSamePart(found, theirs, tempo)) return [];
    const isInPlace = moved.trackId === found.trackId && isAt(originOf(moved, tempo), originOf(found, tempo));
    if (isInPlace || isUpTo(lengthOf(moved, tempo), lengthOf(left, tempo))) return [];
    const own = new Set([found.id, ...piecesOf(found.id, allConfirmedPieces(store, known.projectId))]);
    const isOver = ({ id, trackId, startBeat, lengthBeats }: ClipRecord) =>
      !own.has(id) &&
      trackId === found.trackId &&
      findClip(known, id)?.startBeat !== startBeat &&
      clipsOverlap(startBeat, lengthBeats, found.startBeat, lengthOf(found, tempo));
    return confirmed.clips.some(isOver) ? [{ id: moved.id, name: moved.name }] : [];
  });
}

/**
 * The clips that were moved here after something had been put over their front, while others have moved them, too. It covers
 * another part of them there, so that they begin with another one in the new place: all of it plays earlier or later.
 */
export function findShiftedMoves(
  { confirmedSnapshot: known, workingSnapshot }: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">,
  confirmed: EngineProjectSnapshot,
  working: EngineProjectSnapshot,
): readonly SavedEntity[] {
  const { tempo } = working.project;
  return workingSnapshot.clips.flatMap((moved) => {
    const [found, theirs, left] = [known, confirmed, working].map((snapshot) => findClip(snapshot, moved.id));
    if (!found || !theirs || !left || isAt(theirs.startBeat, found.startBeat)) return [];
    const isInPlace = isAt(originOf(moved, tempo), originOf(found, tempo));
    const isShifted =
      isAt(left.startBeat, moved.startBeat) && !isAt(contentStart(left, tempo), contentStart(moved, tempo));
    return isShifted && !isInPlace ? [{ id: moved.id, name: moved.name }] : [];
  });
}
