import { mergeNotes, normalizeHistoryMeter, type OperationMetadata } from "@corvane/agent";
import { type EngineProjectSnapshot, findClip, type ProjectOperation, selectById } from "@corvane/project-ops";
import { type MovesEnd, movesEnd } from "./carriedEnds.ts";
import { readNotesMade } from "./carriedNotes.ts";
import { deletedIds } from "./keptWork.ts";
import { hasGrownOver } from "./samePieces.ts";

interface WithJoinedNotes {
  /** As if others had written those notes in the whole clip. */
  readonly live: EngineProjectSnapshot;
  readonly ops: readonly ProjectOperation[];
}

/**
 * Somebody undoes a cut while another person writes in the piece that was cut off. The notes go on in the clip that shows all of
 * it again, for that has no room where the piece stays.
 */
export function joinNotesOfOthers(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
): WithJoinedNotes {
  const growing = ops.filter(movesEnd);
  const deleted = growing.length > 0 ? selectById(live.clips, [...deletedIds(ops)]) : [];
  const made = deleted.length > 0 ? readNotesMade(metadata) : undefined;
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  if (made?.meter.before !== meter) return { live, ops };
  const texts = new Map<string, string>();
  for (const piece of deleted) {
    const earlier = made.before[piece.id]?.ravoscript;
    if (earlier === undefined || earlier === piece.ravoscript) continue;
    const clip = growing.flatMap((op) => {
      const before = findClip(live, op.clipId);
      return before && hasGrownOver({ ...before, ...windowOf(op) }, piece, before, live.project.tempo) ? before : [];
    })[0];
    if (!clip) continue;
    texts.set(clip.id, mergeNotes(earlier, texts.get(clip.id) ?? clip.ravoscript, piece.ravoscript, meter));
    texts.set(piece.id, earlier);
  }
  if (texts.size === 0) return { live, ops };
  const clips = live.clips.map((clip) => ({ ...clip, ravoscript: texts.get(clip.id) ?? clip.ravoscript }));
  const joined = ops.map((op): ProjectOperation => {
    const ravoscript = movesEnd(op) ? texts.get(op.clipId) : undefined;
    if (ravoscript === undefined || !movesEnd(op)) return op;
    return { type: "clip.update", clipId: op.clipId, patch: { ...windowOf(op), ravoscript } };
  });
  return { live: { ...live, clips }, ops: joined };
}

const windowOf = (op: MovesEnd) => (op.type === "clip.update" ? op.patch : { lengthBeats: op.lengthBeats! });
