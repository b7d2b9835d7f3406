import { changeOtherNotes, normalizeHistoryMeter, type OperationMetadata, reencodeNotes } from "@corvane/agent";
import {
  type ClipRecord,
  contentKey,
  type EngineProjectSnapshot,
  findClip,
  guardOf,
  type ProjectOperation,
  valuesEqual,
  withLatestGuard,
  withoutGuardVersion,
} from "@corvane/project-ops";
import { afterOps } from "./carriedCuts.ts";
import { readNotesMade } from "./carriedNotes.ts";
import { linesOf, shownLines } from "./noteLines.ts";

const PLACE = ["name", "trackId", "startBeat"] as const satisfies readonly (keyof ClipRecord)[];
const WINDOW = ["lengthBeats", "contentOffsetBeats", "audioState"] as const satisfies readonly (keyof ClipRecord)[];

/**
 * The operations as if their maker had seen what others have made of the clips since, where the two have changed other things of
 * them: other notes, or one the name and one the place. Any other change of a clip whose version was to match is the user's to
 * decide on.
 */
export function withOtherWorkSeen(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
): readonly ProjectOperation[] {
  const made = readNotesMade(metadata);
  if (!made || made.meter.before !== made.meter.after) return ops;
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  /** What the operations before have changed as well has another version since. */
  let reached = live;
  const asSeen = (op: ProjectOperation): ProjectOperation => {
    // A copy takes nothing away from anybody.
    if (op.type === "clip.duplicate") return withoutGuardVersion(op);
    const clipId = guardOf(op)?.id ?? "";
    const [base, mine, theirs] = [made.before[clipId], made.after[clipId], findClip(live, clipId)];
    if (!base || !mine || !theirs) return op;
    // Where notes are written, what the clip shows of them matters, too.
    const fields = mine.ravoscript === base.ravoscript ? [...PLACE, ...WINDOW] : PLACE;
    // It may also say again what the clip had then: that would take others' change away.
    const said: Partial<ClipRecord> = op.type === "clip.update" ? op.patch : (op as object);
    const keepsTheirs = (field: (typeof fields)[number]) =>
      said[field] === undefined || valuesEqual(said[field], theirs[field]);
    const left = fields.filter((field) => valuesEqual(mine[field], base[field]) && keepsTheirs(field));
    const asTheirs = Object.fromEntries(left.map((field) => [field, theirs[field]]));
    const [known, present] = [{ ...base, ...asTheirs }, theirs].map((clip) =>
      contentKey("clip", { ...clip, ravoscript: "" }),
    );
    const [before, after] = [base, mine].map((clip) => reencodeNotes(clip.ravoscript, made.meter.after, meter));
    const isClear =
      known === present &&
      changeOtherNotes(before!, after!, theirs.ravoscript, meter) &&
      // Both parts of a cut clip have them.
      (op.type === "clip.split" || showsNewNotes({ ...mine, ...asTheirs }, before!, theirs, meter));
    return isClear ? withLatestGuard(reached, op) : op;
  };
  return ops.map((op) => {
    const seen = asSeen(op);
    reached = afterOps(reached, [seen]);
    return seen;
  });
}

/** Whether the clip shows all that others have written where theirs shows it. */
function showsNewNotes(clip: ClipRecord, before: string, theirs: ClipRecord, meter: string): boolean {
  const known = new Set(linesOf(before));
  const shown = new Set(shownLines({ ...clip, ravoscript: theirs.ravoscript }, meter));
  return shownLines(theirs, meter).every((line) => known.has(line) || shown.has(line));
}
