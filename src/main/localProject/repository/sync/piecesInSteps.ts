import { type HistoryRestoreRequest, normalizeHistoryMeter, takeBackBesideOthers } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  selectById,
  valuesEqual,
} from "@corvane/project-ops";
import { readCutsSince } from "../agent/notesInPieces.ts";
import { type Connected, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { linesOf } from "./carriedNotes.ts";
import { newSince, piecesOf, piecesOfOthersSince, showSamePart } from "./cutPieces.ts";
import { followClip, takesPiecesAlong } from "./followClip.ts";

/**
 * The request with the pieces that others or the agent have cut off clips since its edits wrote in those, moved them or set their
 * sound: the notes are in the pieces as well, and are to go and come back there, too; so is what was set; and all parts are to lie
 * where the clip lay.
 */
export function withPiecesOfOthers<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const { bases, clientOpIds, direction } = request;
  const isUndo = direction === "undo";
  /** What the steps that are taken back before leave in the pieces. */
  const states = new Map<string, ClipRecord>();
  const withPieces = (basis: HistoryStepBasis, index: number): HistoryStepBasis => {
    const [from, to] = isUndo ? [basis.after, basis.before] : [basis.before, basis.after];
    const cut = Object.values(from.clips).filter(({ id, ravoscript }) => {
      const [present, left, reached] = [findClip(live, id), from.clips[id]!, to.clips[id]];
      const isChanged = reached && (reached.ravoscript !== ravoscript || takesPiecesAlong(left, reached));
      return isChanged && !(present && showSamePart(present, left));
    });
    const edit = cut.length > 0 && isInMeterOf(live, basis) && placeOf(store, live.projectId, clientOpIds?.[index]);
    if (!edit) return basis;
    const pieces = [
      ...piecesOfOthersSince(store, live.projectId, edit.revision),
      ...readCutsSince(store, live.projectId, edit.localSequence),
    ];
    const isNew = newSince(store, live.projectId, edit.localSequence);
    const [left, reached] = [{ ...from.clips }, { ...to.clips }];
    const { tempo } = live.project;
    for (const clip of cut) {
      const { id, ravoscript } = clip;
      const target = to.clips[id]!;
      for (const piece of selectById(live.clips, piecesOf(id, pieces, isNew))) {
        if (from.clips[piece.id] || to.clips[piece.id]) continue;
        const state = states.get(piece.id) ?? piece;
        const meter = normalizeHistoryMeter(live.project.timeSignature);
        const text = takeBackBesideOthers(target.ravoscript, ravoscript, state.ravoscript, meter);
        const restored = { ...followClip(state, [clip, target], pieces, tempo), ravoscript: text };
        if (valuesEqual(restored, state)) continue;
        states.set(piece.id, restored);
        left[piece.id] = state;
        reached[piece.id] = restored;
      }
    }
    const [before, after] = isUndo ? [reached, left] : [left, reached];
    return { ...basis, before: { ...basis.before, clips: before }, after: { ...basis.after, clips: after } };
  };
  const inOrder = [...bases.entries()];
  const changed = new Map(
    (isUndo ? inOrder.toReversed() : inOrder).map(([index, basis]) => [index, withPieces(basis, index)]),
  );
  return { ...request, bases: bases.map((_, index) => changed.get(index)!) };
}

/** Notes that are in two clips, since one was cut off the other, are taken for what they are: the same. */
export function withNotesShownElsewhere<Request extends HistoryRestoreRequest>(
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const isUndo = request.direction === "undo";
  const bases = request.bases.map((basis) => withShownNotes(live, basis, isUndo));
  return { ...request, bases };
}

/**
 * What others have written in a piece since, and the clip that it was cut off has as well, doesn't keep the piece when the cut
 * is undone.
 */
function withShownNotes(live: EngineProjectSnapshot, basis: HistoryStepBasis, isUndo: boolean): HistoryStepBasis {
  const [from, to] = isUndo ? [basis.after, basis.before] : [basis.before, basis.after];
  const linesIn = (id: string) => linesOf(findClip(live, id)?.ravoscript ?? "");
  const staying = Object.keys(from.clips).filter((id) => to.clips[id]);
  const pieces = Object.values(from.clips).flatMap((piece) => {
    const text = to.clips[piece.id] ? undefined : findClip(live, piece.id)?.ravoscript;
    if (text === undefined || text === piece.ravoscript) return [];
    const isElsewhere = staying.some((id) => new Set(linesOf(text)).isSubsetOf(new Set(linesIn(id))));
    return isElsewhere ? [[piece.id, { ...piece, ravoscript: text }] as const] : [];
  });
  if (pieces.length === 0) return basis;
  const side = { ...from, clips: { ...from.clips, ...Object.fromEntries(pieces) } };
  return isUndo ? { ...basis, after: side } : { ...basis, before: side };
}

function isInMeterOf({ project }: EngineProjectSnapshot, { meter }: HistoryStepBasis): boolean {
  const present = normalizeHistoryMeter(project.timeSignature);
  return meter?.before === present && meter.after === present;
}

/** Where the log has the edit, and the revision at which the service has it, or on which it was made. */
export function placeOf(store: Connected, projectId: string, clientOpId: string | undefined) {
  const query = statement<{ revision: number; localSequence: number }>(
    store,
    `SELECT COALESCE(remote_revision, base_revision) AS revision, local_sequence AS localSequence
     FROM project_operation_log
     WHERE id = (SELECT operation_id FROM client_operation_keys WHERE project_id = ? AND client_op_id = ?)`,
  );
  return query.get(projectId, clientOpId ?? "");
}
