import type { OperationMetadata } from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  type ClipRecord,
  type EngineProjectSnapshot,
  type OperationOf,
  type ProjectOperation,
  selectById,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { contentStart, isAt, lengthOf, originOf } from "./carriedCuts.ts";
import { deletedIds } from "./keptWork.ts";

/**
 * Who moves a clip moves its notes or its sound, all that they saw of it: where others have moved its front since, it begins
 * earlier or later in the new place, too, and what they have cut off it goes along. `piecesOf` tells the pieces that the
 * entry's maker hadn't seen.
 */
export function carryMovesOver(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly string[],
): readonly ProjectOperation[] {
  const receipt = ops.some(movesClip) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { tempo } = live.project;
  const [before, after] = [receipt.revert.beforeSnapshots.clips, receipt.revert.afterSnapshots.clips];
  const moved = new Set(ops.flatMap((op) => (movesClip(op) ? op.clipId : [])));
  // An earlier plan may have moved what others have cut off a clip, or only that: it is planned anew.
  const own = ops.flatMap((op): readonly ProjectOperation[] => {
    if (!movesClip(op) || op.clipId in after) return [op];
    const source = Object.values(after).find(({ id }) => piecesOf(id).includes(op.clipId));
    if (!source) return [op];
    if (moved.has(source.id)) return [];
    moved.add(source.id);
    return [{ ...(startOf(op) === undefined ? op : withStart(op, source.startBeat)), clipId: source.id }];
  });
  const deleted = deletedIds(own);
  return own.flatMap((op): readonly ProjectOperation[] => {
    const isLast = movesClip(op) && op === own.findLast((each) => movesClip(each) && each.clipId === op.clipId);
    const [earlier, mine] = isLast ? [before[op.clipId], after[op.clipId]] : [];
    if (!isLast || !earlier || !mine) return [op];
    const isPlayedIn = (whole: ClipRecord, part: ClipRecord) => {
      const beats = contentStart(part, tempo) - contentStart(whole, tempo);
      return (
        beats < lengthOf(whole, tempo) - AUDIO_CLIP_BEAT_EPSILON &&
        AUDIO_CLIP_BEAT_EPSILON < lengthOf(part, tempo) + beats
      );
    };
    // Who has trimmed its front off meant only what others have cut off it behind that.
    const clip = selectById(live.clips, [op.clipId]).find((each) => isPlayedIn(mine, each));
    const present = clip ?? earlier;
    const [from, to] = [originOf(present, tempo), originOf(mine, tempo)];
    const isInLine = (one: ClipRecord, other: ClipRecord) =>
      one.trackId === other.trackId && isAt(originOf(one, tempo), originOf(other, tempo));
    // Others may have moved the clip alone since: what they have left in its place goes along as well.
    const isBeside = (piece: ClipRecord) =>
      (isInLine(piece, present) || (isInLine(piece, earlier) && !isPlayedIn(present, piece))) &&
      isPlayedIn(mine, piece) &&
      !after[piece.id] &&
      !deleted.has(piece.id);
    const along = selectById(live.clips, piecesOf(op.clipId)).filter(isBeside);
    const setsStart = startOf(op) !== undefined;
    const trackId = mine.trackId === earlier.trackId ? undefined : mine.trackId;
    const place = (part: ClipRecord): ProjectOperation => {
      const startBeat = to + contentStart(part, tempo);
      if (part !== clip) {
        const patch = { ...(setsStart && { startBeat }), ...(trackId && { trackId }) };
        return { type: "clip.update", clipId: part.id, patch };
      }
      const hasOtherFront = !isAt(contentStart(part, tempo), contentStart(earlier, tempo));
      const isTrimmed = hasOtherFront && !isAt(part.startBeat, earlier.startBeat);
      return setsStart && isTrimmed && startBeat >= 0 ? withStart(op, startBeat) : op;
    };
    if (!clip && along.length === 0) return [op];
    // None may lie over another one on the way.
    const inOrder = [...(clip ? [clip] : []), ...along].sort((one, other) => one.startBeat - other.startBeat);
    return (to > from ? inOrder.toReversed() : inOrder).map(place);
  });
}

type MovesClip = OperationOf<"clip.move" | "clip.transfer" | "clip.update">;

/** Whether it gives a clip another place, and shows no other part of it. */
function movesClip(op: ProjectOperation): op is MovesClip {
  if (op.type === "clip.move") return true;
  if (op.type === "clip.transfer") return op.contentOffsetBeats === undefined;
  if (op.type !== "clip.update") return false;
  const { startBeat, trackId, lengthBeats, contentOffsetBeats, audioState } = op.patch;
  const isPlaced = startBeat !== undefined || trackId !== undefined;
  return isPlaced && [lengthBeats, contentOffsetBeats, audioState].every((value) => value === undefined);
}

const startOf = (op: MovesClip) => (op.type === "clip.update" ? op.patch.startBeat : op.startBeat);

const withStart = (op: MovesClip, startBeat: number): MovesClip =>
  op.type === "clip.update" ? { ...op, patch: { ...op.patch, startBeat } } : { ...op, startBeat };
