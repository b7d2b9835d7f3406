/*
 * Picks out the lines of a clip's text that sound inside its window, with blank ones left out.
 */
import { parseRavoScript } from "@corvane/midi-shared";
import type { ClipRecord } from "@corvane/project-ops";

export const linesOf = (text: string): string[] => text.split(/\r?\n/).filter((line) => line.trim() !== "");

/** The lines of a clip's notes that sound where it shows them. */
export function shownLines(clip: ClipRecord, meter: string): string[] {
  const { ravoscript, contentOffsetBeats: from, lengthBeats } = clip;
  // With offset 4 and length 4, a note at beat 3 that lasts 2 is shown; one that ends at 4 isn't.
  const isShown = ({ startBeats, durationBeats }: { readonly startBeats: number; readonly durationBeats: number }) =>
    startBeats < from + lengthBeats && startBeats + durationBeats > from;
  return linesOf(ravoscript).filter((line) => {
    const { notes, chords } = parseRavoScript(line, meter);
    return [...notes, ...chords].some(isShown);
  });
}
