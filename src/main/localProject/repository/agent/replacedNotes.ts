import { normalizeHistoryMeter, reencodeNotes, returnReplacedNotes } from "@corvane/agent";
import { normalizeRavoScript, resolveMeter } from "@corvane/midi-shared";
import { type EngineProjectSnapshot, type HistoryMeter, indexById, type OperationOf } from "@corvane/project-ops";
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
  const [present, final] = [live, reached].map(({ project }) => normalizeHistoryMeter(project.timeSignature)) as [
    string,
    string,
  ];
  const inFinalMeter = (text: string, writtenIn = present) => reencodeNotes(text, writtenIn, final);
  // Who has written anew did so in the bars of today.
  const beatsPerBar = resolveMeter(present).absoluteUnitsPerBar;
  const liveClips = indexById(live.clips);
  return reached.clips.flatMap(({ id, ravoscript: text }) => {
    const now = liveClips.get(id)?.ravoscript;
    if (now === undefined) return [];
    const changes = receipts.flatMap(({ inverse, meter, notesSince }) => {
      const [before, after] = [inverse.beforeSnapshots.clips[id], inverse.afterSnapshots.clips[id]];
      if (!before || !after || before.ravoscript === after.ravoscript) return [];
      const found = inFinalMeter(before.ravoscript, meter?.before);
      const left = inFinalMeter(after.ravoscript, meter?.after);
      const since = notesSince?.get(id)?.map((written) => inFinalMeter(written));
      return { found, left, since, isOnlyCountedAnew: isCountedAnew(before.ravoscript, after.ravoscript, meter) };
    });
    const [newest, oldest] = [changes[0], changes.at(-1)];
    if (!newest || !oldest || changes.every(({ isOnlyCountedAnew }) => isOnlyCountedAnew)) return [];
    // What somebody has replaced after an undo was no longer the changes' work.
    if (newest.since?.includes(oldest.found)) return [];
    const texts = [newest.left, ...(newest.since ?? []), inFinalMeter(now)];
    const ravoscript = returnReplacedNotes(oldest.found, texts, text, final, beatsPerBar);
    return ravoscript === undefined ? [] : { type: "clip.content.replace", clipId: id, ravoscript };
  });
}

/** A new meter alone leaves every note at its beat. */
function isCountedAnew(before: string, after: string, meter: HistoryMeter | undefined): boolean {
  if (!meter || meter.before === meter.after) return false;
  return normalizeRavoScript(reencodeNotes(before, meter.before, meter.after), meter.after) === after;
}
