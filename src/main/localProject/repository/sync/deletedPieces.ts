import type { OperationMetadata, SavedEntity } from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  type ClipRecord,
  type EngineProjectSnapshot,
  type ProjectOperation,
  selectById,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { contentStart, lengthOf } from "./carriedCuts.ts";
import { deletedIds } from "./keptWork.ts";

export interface DeletedPieces {
  /** Without the deletions of pieces that an earlier plan has added: others may have joined those since. */
  readonly ops: readonly ProjectOperation[];
  /** What others have cut off a clip since the user has deleted all of it. */
  readonly piecesOf: (clipId: string) => readonly ClipRecord[];
  /** The clips that the operations now delete with such pieces. */
  readonly deletedWithPieces: (ops: readonly ProjectOperation[]) => readonly SavedEntity[];
}

const NO_PIECES = { piecesOf: () => [], deletedWithPieces: () => [] };

export function findDeletedPieces(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  piecesOf: (clipId: string) => readonly string[],
): DeletedPieces {
  // What is deleted along with another change may go on elsewhere, as when two clips are joined.
  const isOnlyDeletion = ops.every(({ type }) => type === "clip.delete" || type === "track.delete");
  const receipt = isOnlyDeletion ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return { ops, ...NO_PIECES };
  const { clips } = receipt.revert.beforeSnapshots;
  // Of an entry that has cut an end off before, only the deletion may be left: that end was to stay.
  const hasKeptPart = Object.keys(receipt.revert.afterSnapshots.clips).some((id) => !clips[id]);
  if (hasKeptPart) return { ops, ...NO_PIECES };
  const { tempo } = live.project;
  function findPieces(clipId: string): readonly ClipRecord[] {
    const whole = clips[clipId];
    if (!whole) return [];
    const isPart = (piece: ClipRecord) => {
      const beats = contentStart(piece, tempo) - contentStart(whole, tempo);
      return (
        !clips[piece.id] && beats > -AUDIO_CLIP_BEAT_EPSILON && beats < lengthOf(whole, tempo) - AUDIO_CLIP_BEAT_EPSILON
      );
    };
    return selectById(live.clips, piecesOf(clipId)).filter(isPart);
  }
  return {
    ops: ops.filter((op) => op.type !== "clip.delete" || clips[op.clipId]),
    piecesOf: findPieces,
    deletedWithPieces(planned) {
      const [known, gone] = [deletedIds(ops), deletedIds(planned)];
      const isGone = ({ id, trackId }: ClipRecord) => !known.has(id) && (gone.has(id) || gone.has(trackId));
      return Object.values(clips).flatMap(({ id, name }) => (findPieces(id).some(isGone) ? { id, name } : []));
    },
  };
}
