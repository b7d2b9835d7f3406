import { normalizeHistoryMeter, reencodeNotes, returnReplacedNotes } from "@corvane/agent";
import { type EngineProjectSnapshot, indexById, type OperationOf } from "@corvane/project-ops";
import type { RevertibleReceipt } from "./stagedInverse.ts";

/**
 * What brings the notes from before the changes back alone where somebody has put others in the place of the changed ones since:
 * taking the changes back leaves those there. The changes are given with the newest first.
 */
export function returnNotesInPlace(
  live: EngineProjectSnapshot,
  reached: EngineProjectSnapshot,
  receipts: readonly RevertibleReceipt[],
): readonly OperationOf<"clip.content.replace">[] {
  const present = normalizeHistoryMeter(live.project.timeSignature);
  if (normalizeHistoryMeter(reached.project.timeSignature) !== present) return [];
  const liveClips = indexById(live.clips);
  return reached.clips.flatMap(({ id, ravoscript: text }) => {
    const now = liveClips.get(id)?.ravoscript;
    if (now === undefined) return [];
    const changes = receipts.flatMap(({ inverse, meter, notesSince }) => {
      const [before, after] = [inverse.beforeSnapshots.clips[id], inverse.afterSnapshots.clips[id]];
      if (!before || !after || before.ravoscript === after.ravoscript) return [];
      const found = reencodeNotes(before.ravoscript, meter?.before ?? present, present);
      const left = reencodeNotes(after.ravoscript, meter?.after ?? present, present);
      return { found, left, since: notesSince?.get(id) };
    });
    const [newest, oldest] = [changes[0], changes.at(-1)];
    // What somebody has replaced after an undo was no longer the changes' work.
    if (!newest || !oldest || newest.since?.includes(oldest.found)) return [];
    const ravoscript = returnReplacedNotes(oldest.found, [newest.left, ...(newest.since ?? []), now], text, present);
    return ravoscript === undefined ? [] : { type: "clip.content.replace", clipId: id, ravoscript };
  });
}
