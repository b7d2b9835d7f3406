import { notesWrittenBy } from "@corvane/agent";
import { type EntitySnapshots, type HistoryMeter, type ProjectOperation, valuesEqual } from "@corvane/project-ops";
import { piecesOf } from "../sync/cutPieces.ts";
import type { LoggedCut } from "./notesInPieces.ts";
import type { LoggedReceipt } from "./withoutUndone.ts";

/**
 * The changes, the newest first, with all that several of them have written in one clip as the work of the oldest. One by one,
 * they would lead back through notes that nobody else has ever had before them. Where somebody has worked in between, or has cut
 * the clip, each keeps its own.
 */
export function takeNotesAtOnce<Receipt extends LoggedReceipt>(
  receipts: readonly Receipt[],
  cuts: readonly LoggedCut[],
): readonly Receipt[] {
  const joined = [...receipts];
  const cutsSince = cuts.filter(({ localSequence }) => localSequence > receipts.at(-1)!.localSequence);
  for (const [index, { inverse }] of receipts.entries()) {
    for (const id of Object.keys(inverse.afterSnapshots.clips)) {
      const newer = joined[index]!;
      const left = writtenIn(newer, id);
      const next = joined.findIndex((each, place) => place > index && writtenIn(each, id));
      const older = joined[next];
      if (!left || !older || piecesOf(id, cutsSince).length > 0 || !isSameMeter(newer.meter, older.meter)) continue;
      if (writtenIn(older, id)!.after !== left.before) continue;
      const since = newer.notesSince?.get(id) ?? [];
      joined[index] = withoutNotes(newer, id, left.after);
      joined[next] = {
        ...older,
        inverse: { ...older.inverse, afterSnapshots: withText(older.inverse.afterSnapshots, id, left.after) },
        notesSince: new Map([...(older.notesSince ?? []), [id, since]]),
      };
    }
  }
  return joined;
}

/** The notes of a clip on both sides of a change that has written them. */
function writtenIn({ inverse }: LoggedReceipt, id: string) {
  const [before, after] = [inverse.beforeSnapshots.clips[id]?.ravoscript, inverse.afterSnapshots.clips[id]?.ravoscript];
  return before === undefined || after === undefined || before === after ? undefined : { before, after };
}

const isSameMeter = (one: HistoryMeter | undefined, other: HistoryMeter | undefined) =>
  valuesEqual(one, other) && one?.before === one?.after;

function withoutNotes<Receipt extends LoggedReceipt>(receipt: Receipt, id: string, text: string): Receipt {
  const { inverse } = receipt;
  const inverseOps = inverse.inverseOps.flatMap((op): ProjectOperation[] => {
    if (notesWrittenBy(op)?.clipId !== id) return [op];
    if (op.type !== "clip.update") return [];
    const { ravoscript, ...patch } = op.patch;
    return Object.keys(patch).length > 0 ? [{ ...op, patch }] : [];
  });
  return {
    ...receipt,
    inverse: { ...inverse, inverseOps, beforeSnapshots: withText(inverse.beforeSnapshots, id, text) },
  };
}

function withText(snapshots: EntitySnapshots, id: string, ravoscript: string): EntitySnapshots {
  return { ...snapshots, clips: { ...snapshots.clips, [id]: { ...snapshots.clips[id]!, ravoscript } } };
}
