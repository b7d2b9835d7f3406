import { normalizeHistoryMeter, reencodeNotes, returnReplacedNotes } from "@corvane/agent";
import { type EngineProjectSnapshot, indexById, type OperationOf } from "@corvane/project-ops";
import type { RevertibleReceipt } from "./stagedInverse.ts";

/**
 * What brings the notes from before the changes back where taking these back leaves a clip's notes as they are: somebody has
 * put others in their place since. The changes are given with the newest first.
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
    if (liveClips.get(id)?.ravoscript !== text) return [];
    const changes = receipts.flatMap(({ inverse, meter }) => {
      const [before, after] = [inverse.beforeSnapshots.clips[id], inverse.afterSnapshots.clips[id]];
      if (!before || !after || before.ravoscript === after.ravoscript) return [];
      const found = reencodeNotes(before.ravoscript, meter?.before ?? present, present);
      return { found, left: reencodeNotes(after.ravoscript, meter?.after ?? present, present) };
    });
    if (changes.length === 0) return [];
    const ravoscript = returnReplacedNotes(changes.at(-1)!.found, changes[0]!.left, text, present);
    return ravoscript === undefined ? [] : { type: "clip.content.replace", clipId: id, ravoscript };
  });
}
