import type { LocalProjectOperation } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
  recreateMissingOps,
  selectById,
  targetsOf,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { readEntryGuardPolicy } from "../edits/guardPolicy.ts";
import { loadPendingOperations } from "../operationLog.ts";
import { afterCommit } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { contentStart, isAt, lengthOf, setsWindow, splitAsRecorded } from "./carriedCuts.ts";
import { piecesIn, piecesOf } from "./cutPieces.ts";
import { isSlipped, withoutTurns } from "./heardSounds.ts";
import { leaveTrack } from "./idleOperation.ts";
import { clipsDeletedWhole, usedClips } from "./lostCuts.ts";
import { newFrontId } from "./movedFronts.ts";
import { rewriteEntry } from "./rewrittenEntries.ts";
import { goOnInPieces } from "./samePieces.ts";

/**
 * Others have trimmed off all that lay before a cut that was made here: the end that was cut off is the clip itself by now, and
 * whoever works with it goes on there. The front comes back as a clip of its own where more was done with it than cutting or
 * deleting it. Answers the waiting entries as they are then.
 */
export function goOnInTrimmedClips(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  waiting: readonly LocalProjectOperation[],
  former: EngineProjectSnapshot,
  othersPiecesOf: (entry: LocalProjectOperation) => (clipId: string) => readonly string[],
  heardBy: (entry: LocalProjectOperation) => EngineProjectSnapshot,
): readonly LocalProjectOperation[] {
  const { projectId, tracks } = confirmed;
  let pending = waiting;
  for (;;) {
    const cut = findTrimmedCut(confirmed, pending, former, othersPiecesOf, heardBy);
    if (!cut) return pending;
    const { entry, op: split, later, front } = cut;
    const { clipId, createdClipId } = split;
    const gone = new Set(front ? [] : [clipId, ...piecesOf(clipId, piecesIn(later))]);
    const isGone = (op: ProjectOperation) => later.includes(op) && targetsOf(op).some(({ id }) => gone.has(id));
    const missing = { tracks: [], clips: [clipId], automationLanes: [] };
    const made = front ? recreateMissingOps({ tracks: [], clips: [front] }, missing) : [];
    for (const each of pending.slice(pending.indexOf(entry))) {
      const ops = (each === entry ? withoutTurns(each.ops) : each.ops).flatMap((op) =>
        op === split ? made : isGone(op) ? [] : [op],
      );
      if (ops.length === each.ops.length && !ops.includes(made[0]!)) continue;
      rewriteEntry(store, each.id, ops.length > 0 ? ops : [leaveTrack(tracks[0]!.id)]);
    }
    const same = new Map([...(front ? [[clipId, newFrontId(clipId)] as const] : []), [createdClipId, clipId]]);
    goOnInPieces(store, projectId, same, entry.localSequence);
    afterCommit(store, () => store.samePieces.set(createdClipId, clipId));
    pending = loadPendingOperations(store, projectId);
  }
}

interface TrimmedCut {
  readonly entry: LocalProjectOperation;
  readonly op: OperationOf<"clip.split">;
  /** What was done after the cut. */
  readonly later: readonly ProjectOperation[];
  /** What lay before it, where that is to come back. */
  readonly front: ClipRecord | undefined;
}

function findTrimmedCut(
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
  former: EngineProjectSnapshot,
  othersPiecesOf: (entry: LocalProjectOperation) => (clipId: string) => readonly string[],
  heardBy: (entry: LocalProjectOperation) => EngineProjectSnapshot,
): TrimmedCut | undefined {
  let { tempo } = former.project;
  const ops = pending.flatMap((entry) => withoutTurns(entry.ops));
  const insisting = pending.flatMap((entry) => (readEntryGuardPolicy(entry) === "strict" ? entry.ops : []));
  const [used, deletedWhole] = [usedClips(ops, insisting), clipsDeletedWhole(ops)];
  for (const entry of pending) {
    // The beat of a cut is one of the tempo at which it was made.
    for (const op of entry.ops) if (op.type === "project.update") tempo = op.updates.tempo ?? tempo;
    const isCut = readEntryGuardPolicy(entry) === "latest" && entry.ops.some(({ type }) => type === "clip.split");
    const receipt = isCut ? readLocalMutationReceipt(entry.metadata) : null;
    if (!receipt) continue;
    const heard = heardBy(entry);
    for (const op of entry.ops) {
      if (op.type !== "clip.split") continue;
      if (!used.has(op.clipId) && !used.has(op.createdClipId) && !deletedWhole.has(op.clipId)) continue;
      const clip = findClip(heard, op.clipId);
      const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
      // An earlier plan may have put the cut into a piece of others.
      const earlier = before.clips[op.clipId] ?? findClip(former, op.clipId);
      if (!clip || !earlier || findClip(confirmed, op.createdClipId)) continue;
      const parts = splitAsRecorded(earlier, op, entry.ops, after.clips, tempo);
      if (!parts || clip.asset?.assetId !== parts.right.asset?.assetId) continue;
      const trimmedOff = contentStart(clip, tempo) - contentStart(parts.right, tempo);
      if (!(isAt(trimmedOff, 0) || trimmedOff > 0) || trimmedOff >= lengthOf(parts.right, tempo)) continue;
      if (pending.slice(0, pending.indexOf(entry)).some(movesFrontOf(clip.id, tempo))) continue;
      // Where they have cut what was turned around here, its front is in their piece.
      const isInFront = (piece: ClipRecord) => contentStart(piece, tempo) < contentStart(clip, tempo);
      if (clip.audioState && selectById(heard.clips, othersPiecesOf(entry)(clip.id)).some(isInFront)) continue;
      const later = ops.slice(ops.indexOf(op) + 1);
      const deleted = clipsDeletedWhole(later);
      const isUsed = usedClips(later, []).has(clip.id) || deleted.has(op.createdClipId);
      const isFrontKept = isUsed && !deleted.has(clip.id);
      return { entry, op, later, front: isFrontKept ? parts.left : undefined };
    }
  }
  return undefined;
}

/** Then it wasn't others who have trimmed it: the first of two edits may be confirmed while its undo still waits. */
const movesFrontOf =
  (clipId: string, tempo: ProjectTempo) =>
  ({ ops, metadata }: LocalProjectOperation): boolean => {
    const receipt = ops.some(setsWindow) ? readLocalMutationReceipt(metadata) : null;
    const sides = [receipt?.revert.beforeSnapshots, receipt?.revert.afterSnapshots];
    const [before, after] = sides.map((side) => side?.clips[clipId]);
    if (!before || !after || isSlipped(before, after)) return false;
    if (before.audioState?.reversed !== after.audioState?.reversed) return false;
    return !isAt(contentStart(before, tempo), contentStart(after, tempo));
  };
