import type { SavedEntity } from "@corvane/agent";
import { type EngineProjectSnapshot, type ProjectOperation, targetsOf } from "@corvane/project-ops";
import type { CopyOptions } from "./carriedCopies.ts";
import { setsWindow } from "./carriedCuts.ts";
import { cutsOn, piecesIn, piecesOf, withSources } from "./cutPieces.ts";
import { leaveTrack } from "./idleOperation.ts";
import { deletedIds } from "./keptWork.ts";

/**
 * The clips with which the operations do more than cut or delete them, and those that these were cut off. What is done by the
 * `insisting` ones, such as the agent's, can't go without a question: they use all that they touch.
 */
export function usedClips(
  ops: readonly ProjectOperation[],
  insisting: readonly ProjectOperation[],
): ReadonlySet<string> {
  const using = [...insisting, ...ops.filter(({ type }) => !CUTTING.has(type))];
  const used = using.flatMap(targetsOf).map(({ id }) => id);
  return withSources(used, [...ops, ...insisting]);
}

/** The clips that the operations delete along with all that they cut off them. */
export function clipsDeletedWhole(ops: readonly ProjectOperation[]): ReadonlySet<string> {
  const [deleted, pieces] = [deletedIds(ops), piecesIn(ops)];
  return new Set([...deleted].filter((id) => piecesOf(id, pieces).every((piece) => deleted.has(piece))));
}

export interface LostCutOptions extends Pick<CopyOptions, "policy" | "undecided" | "deletedHere"> {
  /** See `usedClips`. */
  readonly used: ReadonlySet<string>;
  /** The clips of which others have trimmed off all that lay before such a cut, for the entries after it. */
  readonly lostFronts: Set<string>;
  /** What such cuts were to make: the entries after it may cut that again. */
  readonly lostPieces: Set<string>;
}

export const CUTTING: ReadonlySet<ProjectOperation["type"]> = new Set(["clip.split", "clip.delete"]);

interface WithoutLostCuts {
  readonly ops: readonly ProjectOperation[];
  readonly lostCuts: readonly SavedEntity[];
}

/**
 * Others have trimmed off the part in which a clip was cut here. It doesn't come back for the cut alone, but does when something
 * was done with it here.
 */
export function leaveLostCuts(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  { policy, undecided, deletedHere, used, lostFronts, lostPieces }: LostCutOptions,
): WithoutLostCuts {
  if (policy === "strict" || !ops.some(({ type }) => CUTTING.has(type))) return { ops, lostCuts: [] };
  const lostCuts: SavedEntity[] = [];
  const reshaped = new Set(undecided.reshaped);
  const cuts = cutsOn(live);
  const isLost = (id: string) => lostPieces.has(id) && !cuts.find(id);
  const rest = ops.filter((op) => {
    if (setsWindow(op)) for (const { id } of targetsOf(op)) reshaped.add(id);
    // What is left of the clip is the end, which was to stay.
    if (op.type === "clip.delete") return !lostFronts.has(op.clipId) && !isLost(op.clipId);
    if (op.type !== "clip.split") return true;
    const { clipId, createdClipId, splitBeat } = op;
    const clip = cuts.find(clipId);
    if (isLost(clipId)) {
      lostPieces.add(createdClipId);
      return false;
    }
    if (!clip || reshaped.has(clipId)) return true;
    if (cuts.cut(clip, op)) return true;
    const isInFront = splitBeat <= clip.startBeat;
    const isNeeded = !isInFront && (deletedHere.has(clipId) || deletedHere.has(createdClipId));
    if (cuts.isCutThere(clip, op) || isNeeded || used.has(createdClipId)) return true;
    if (isInFront) lostFronts.add(clipId);
    lostPieces.add(createdClipId);
    lostCuts.push({ id: clip.id, name: clip.name });
    return false;
  });
  const [track] = live.tracks;
  return { ops: rest.length > 0 || !track ? rest : [leaveTrack(track.id)], lostCuts };
}
