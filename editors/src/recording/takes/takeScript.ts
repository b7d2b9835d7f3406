// Puts the notes of a take into a clip's text, and takes out those that they replace.
import {
  normalizeRavoScriptLines,
  parseRavoScriptLine,
  resolveMeter,
  SHORTEST_EDITED_PIECE_BEATS,
  serializePitchNote,
} from "@corvane/midi-shared";
import { type NoteValues, projectRavoScriptToNotesWithId } from "@corvane/page/project/read";

/** What was heard before stays, also where the same key is struck right after. What the text left out doesn't come back. */
export function addTakeToScript(script: string, notes: readonly NoteValues[], meter = "4/4"): string {
  const heard = normalizeRavoScriptLines(script, meter).source;
  return normalizeRavoScriptLines(insertNotesIntoScript(heard, notes, meter), meter, SHORTEST_EDITED_PIECE_BEATS)
    .source;
}

/** Notes at one place keep the order in which they came, after the lines that are there. */
function insertNotesIntoScript(script: string, notes: readonly NoteValues[], meter = "4/4"): string {
  if (notes.length === 0) return script;
  const { absoluteUnitsPerBar } = resolveMeter(meter);
  const lines = linesOf(script).map((text) => ({ text, startBeats: noteStart(text, meter) }));
  const inOrder = notes.toSorted((a, b) => a.startBeats - b.startBeats || a.pitch - b.pitch);
  const merged: string[] = [];
  let next = 0;
  for (const note of inOrder) {
    // A place is written with few digits: one in the same bar may have moved by a hair.
    const latest = note.startBeats + absoluteUnitsPerBar * 1e-9;
    while (next < lines.length && lines[next]!.startBeats <= latest) merged.push(lines[next++]!.text);
    merged.push(serializePitchNote(note, meter));
  }
  return toScript([...merged, ...lines.slice(next).map(({ text }) => text)]);
}

export function removeNotesStartingInRange(
  script: string,
  fromBeat: number,
  toBeat: number,
  meter = "4/4",
): { readonly script: string; readonly removedCount: number } {
  if (!script || !(toBeat > fromBeat)) return { script, removedCount: 0 };
  const removed = projectRavoScriptToNotesWithId(script, null, meter).filter(
    ({ startBeats }) => startBeats >= fromBeat && startBeats < toBeat,
  );
  if (removed.length === 0) return { script, removedCount: 0 };
  // A line that another one has swallowed would sound again.
  const lines = new Set(
    removed.flatMap(({ sourceLineIndex, collapsed = [] }) => [sourceLineIndex, ...collapsed.map(({ line }) => line)]),
  );
  return { script: toScript(linesOf(script).filter((_, line) => !lines.has(line))), removedCount: removed.length };
}

/** Lines that aren't notes never lie after one. */
function noteStart(text: string, meter: string): number {
  if (!text.trim().startsWith("N:")) return Number.NEGATIVE_INFINITY;
  const element = parseRavoScriptLine(text, resolveMeter(meter));
  return element.type === "note" ? element.data.startBeats : Number.NEGATIVE_INFINITY;
}

function linesOf(script: string): readonly string[] {
  if (!script) return [];
  const lines = script.split("\n");
  return lines.at(-1)?.trim() ? lines : lines.slice(0, -1);
}

const toScript = (lines: readonly string[]): string => `${lines.join("\n")}\n`;
