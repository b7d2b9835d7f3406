/*
 * Compares the notes of a project before and after a sync and names the clips that still hold
 * newly written lines which no clip shows any more. The same check runs twice: on this device's
 * unconfirmed work against the earlier confirmed state, and on the confirmed state against what
 * was seen here before. Lines are compared as text, so clips from other snapshots are first put
 * into the meter of the new working project.
 */
import { normalizeHistoryMeter, type ProjectState, type RebasedWork, reencodeNotes } from "@corvane/agent";
import { type ClipRecord, type EngineProjectSnapshot, findClip, indexById } from "@corvane/project-ops";
import { showSamePart } from "./cutPieces.ts";
import { linesOf, shownLines } from "./noteLines.ts";

type HiddenNotes = Pick<Required<RebasedWork>, "hiddenNotes" | "hiddenNotesOfOthers">;

/**
 * The clips with notes that one device has written while another one has cut off that part of the clip: they are still
 * there, but no clip shows them.
 */
export function findHiddenNotes(
  before: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">,
  confirmed: EngineProjectSnapshot,
  working: EngineProjectSnapshot,
): HiddenNotes {
  const meter = normalizeHistoryMeter(working.project.timeSignature);
  const clipsOf = ({ clips }: EngineProjectSnapshot) => indexById(clips);
  const [known, left] = [before.confirmedSnapshot, working].map(clipsOf);
  // What came in during a conflict is confirmed already, but the user has never seen it.
  const seenBefore =
    before.confirmedSnapshot === confirmed
      ? [before.workingSnapshot]
      : [before.confirmedSnapshot, before.workingSnapshot];
  const seenClips = clipsOf(seenBefore[0]!);
  const inMeter = (clip: ClipRecord, { project }: EngineProjectSnapshot): ClipRecord => {
    return { ...clip, ravoscript: reencodeNotes(clip.ravoscript, normalizeHistoryMeter(project.timeSignature), meter) };
  };
  const hiddenIn = (clip: ClipRecord, snapshot: EngineProjectSnapshot, earlier: readonly EngineProjectSnapshot[]) => {
    const present = left!.get(clip.id);
    // A clip that is missing now, not only one with another window, goes on to the check.
    if (present && showSamePart(clip, present)) return [];
    const versions = earlier.flatMap((each) => {
      const version = findClip(each, clip.id);
      return version ? inMeter(version, each) : [];
    });
    const seen = new Set(versions.flatMap(({ ravoscript }) => linesOf(ravoscript)));
    const written = inMeter(clip, snapshot);
    // Spares looking through the clips when nothing was written, as after a mere move or trim.
    if (linesOf(written.ravoscript).every((line) => seen.has(line))) return [];
    const lines = shownLines(written, meter).filter((line) => !seen.has(line));
    const holders = lines.flatMap((line) => {
      // These clips need no `inMeter`: `meter` is that of their own project.
      const having = working.clips.filter((each) => hasLine(each, line));
      if (having.some((each) => shownLines(each, meter).includes(line))) return [];
      // A new clip may be a piece of one that had it.
      const isKnown =
        versions.length === 0 &&
        earlier.some((each) => each.clips.some((other) => hasLine(inMeter(other, each), line)));
      // The clip itself comes before another holder. A line that no clip has any more adds
      // nothing: it is gone, not hidden.
      return isKnown ? [] : (having.find(({ id }) => id === clip.id) ?? having.slice(0, 1));
    });
    // Two hidden lines in one clip give the same object twice, but one entry.
    return [...new Set(holders)].map(({ id, name }) => ({ id, name }));
  };
  // A clip that is still the same object is unchanged and skipped. An equal copy only costs the
  // comparison, since all its lines are seen.
  return {
    hiddenNotes: before.workingSnapshot.clips.flatMap((clip) =>
      known!.get(clip.id) === clip ? [] : hiddenIn(clip, before.workingSnapshot, [before.confirmedSnapshot]),
    ),
    hiddenNotesOfOthers: confirmed.clips.flatMap((clip) =>
      seenClips.get(clip.id) === clip ? [] : hiddenIn(clip, confirmed, seenBefore),
    ),
  };
}

const hasLine = ({ ravoscript }: ClipRecord, line: string) => linesOf(ravoscript).includes(line);
