import type { LocalProjectOperation, OperationMetadata } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  selectById,
  sourceWindowEnd,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { readEntryGuardPolicy } from "../edits/guardPolicy.ts";
import { loadPendingOperations } from "../operationLog.ts";
import type { LocalProjectStore } from "../store.ts";
import { contentEnd, contentStart, isUpTo, splitAsRecorded } from "./carriedCuts.ts";
import type { CutPiece } from "./cutPieces.ts";
import { deletedIds } from "./keptWork.ts";
import { goOnInPieces } from "./samePieces.ts";

// One device turns a recording around and cuts it, another one cuts it, too: its clip has the front for the one, and the end for the
// other.

/** Whoever works with the front goes on in the piece of others that has it. Answers the waiting entries as they are then. */
export function goOnInTurnedFronts(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  waiting: readonly LocalProjectOperation[],
  othersPiecesOf: (entry: LocalProjectOperation) => (clipId: string) => readonly string[],
  heardBy: (entry: LocalProjectOperation) => EngineProjectSnapshot,
): readonly LocalProjectOperation[] {
  const { projectId } = confirmed;
  let pending = waiting;
  /** What the cuts make whose front was found. */
  const found = new Set<string>();
  for (;;) {
    const front = findTurnedFront(confirmed, pending, found, othersPiecesOf, heardBy);
    if (!front) return pending;
    found.add(front.cut.createdClipId);
    goOnInPieces(store, projectId, new Map([[front.cut.clipId, front.pieceId]]), front.entry.localSequence);
    pending = loadPendingOperations(store, projectId);
  }
}

function findTurnedFront(
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
  found: ReadonlySet<string>,
  othersPiecesOf: (entry: LocalProjectOperation) => (clipId: string) => readonly string[],
  heardBy: (entry: LocalProjectOperation) => EngineProjectSnapshot,
) {
  const { tempo } = confirmed.project;
  /** What an undo here has joined again. */
  const gone = new Set<string>();
  for (const entry of pending) {
    for (const id of deletedIds(entry.ops)) gone.add(id);
    const isCut = readEntryGuardPolicy(entry) === "latest" && entry.ops.some(({ type }) => type === "clip.split");
    const receipt = isCut ? readLocalMutationReceipt(entry.metadata) : null;
    if (!receipt) continue;
    const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
    for (const op of entry.ops) {
      if (op.type !== "clip.split" || found.has(op.createdClipId) || findClip(confirmed, op.createdClipId)) continue;
      const whole = findClip(confirmed, op.clipId)?.audioState && before.clips[op.clipId];
      const pieceIds = whole ? othersPiecesOf(entry)(whole.id).filter((id) => !gone.has(id)) : [];
      const front = whole && pieceIds.length > 0 && splitAsRecorded(whole, op, entry.ops, after.clips, tempo)?.left;
      if (!front) continue;
      const hasFront = (piece: ClipRecord) =>
        isUpTo(contentStart(piece, tempo), contentStart(front, tempo)) &&
        isUpTo(contentEnd(front, tempo), contentEnd(piece, tempo));
      const parts = selectById(heardBy(entry).clips, [whole.id, ...pieceIds]).filter(hasFront);
      const isMoved = parts.every(({ id }) => id !== whole.id);
      if (parts[0] && isMoved) return { entry, cut: op, pieceId: parts[0].id };
    }
  }
  return undefined;
}

/** The clips that have what lies behind the pieces that others have cut off them, in the direction in which an entry's maker heard it. */
export function turnedSources(
  confirmed: EngineProjectSnapshot,
  metadata: OperationMetadata | undefined,
  clipId: string,
  pieces: readonly CutPiece[],
): readonly string[] {
  const receipt = pieces.length > 0 ? readLocalMutationReceipt(metadata)?.revert : undefined;
  const known = { ...receipt?.afterSnapshots.clips, ...receipt?.beforeSnapshots.clips };
  // The entry may only know what was cut off the clip here before.
  const isSame = ({ asset }: ClipRecord) => asset?.assetId === findClip(confirmed, clipId)?.asset?.assetId;
  const own = known[clipId] ?? Object.values(known).find(isSame);
  if (!own?.audioState) return [];
  const { reversed } = own.audioState;
  const startOf = (id: string): number => {
    const state = findClip(confirmed, id)?.audioState;
    if (!state) return Number.NaN;
    return reversed ? -sourceWindowEnd(state) : state.sourceStartSeconds;
  };
  const isBehind = ({ id, sourceId }: CutPiece) => sourceId !== clipId && startOf(id) < startOf(sourceId);
  return pieces.filter(isBehind).map(({ sourceId }) => sourceId);
}
