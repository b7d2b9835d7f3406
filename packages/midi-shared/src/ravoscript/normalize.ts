import { rewriteDuration } from "./duration.ts";
import { changesByOverlaps, resolveRavoScriptNoteOverlaps } from "./overlaps.ts";
import { parseRavoScriptLine, type RavoScriptChord, type RavoScriptNote } from "./parser.ts";
import { DEFAULT_BEATS_PER_BAR, type MeterInfo, type MeterOrUnits, resolveMeter } from "./timeSignature.ts";

export interface ParsedRavoScript {
  /** Notes and rests, in order of start. */
  readonly notes: RavoScriptNote[];
  readonly chords: RavoScriptChord[];
  readonly errors: string[];
}

export interface NormalizedRavoScript {
  readonly source: string;
  /** From the number of each line that was kept to its number in `source`, both from 0. */
  readonly lineMap: ReadonlyMap<number, number>;
}

/** What a clip's text sounds: its notes with overlaps resolved, and its chords. */
export function parseRavoScript(source: string, meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR): ParsedRavoScript {
  const meter = resolveMeter(meterOrUnits);
  const notes: RavoScriptNote[] = [];
  const chords: RavoScriptChord[] = [];
  const errors: string[] = [];
  for (const line of source.split("\n")) {
    const element = parseRavoScriptLine(line, meter);
    if (element.type === "note") notes.push(element.data);
    else if (element.type === "chord") chords.push(element.data);
    else if (element.type === "error") errors.push(element.error);
  }
  return { notes: resolveRavoScriptNoteOverlaps(notes), chords, errors };
}

export function normalizeRavoScript(source: string, meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR): string {
  return joinKept(normalizeLines(source, resolveMeter(meterOrUnits)));
}

/**
 * Resolves the overlaps in a clip's text and keeps everything else of it as it was written. Short notes that came to
 * overlap by an edit are kept with a `shortestPiece` of their own, in beats.
 */
export function normalizeRavoScriptLines(
  source: string,
  meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR,
  shortestPiece?: number,
): NormalizedRavoScript {
  const lines = normalizeLines(source, resolveMeter(meterOrUnits), shortestPiece);
  const lineMap = new Map<number, number>();
  lines.forEach((line, number) => {
    if (line !== null) lineMap.set(number, lineMap.size);
  });
  return { source: joinKept(lines), lineMap };
}

/** The content of a new, empty clip. */
export const EMPTY_RAVOSCRIPT = normalizeRavoScript("");

/** Each line of the text as it will be; null for one that is dropped. */
function normalizeLines(source: string, meter: MeterInfo, shortestPiece?: number): (string | null)[] {
  // A carriage return stays with its line and so comes out as it went in.
  const lines = source.split("\n");
  const notes: RavoScriptNote[] = [];
  const lineOfNote: number[] = [];
  lines.forEach((text, line) => {
    const element = parseRavoScriptLine(text, meter);
    if (element.type !== "note") return;
    notes.push(element.data);
    lineOfNote.push(line);
  });

  const changes = changesByOverlaps(notes, shortestPiece);
  const rewritten = (line: number, duration: number | undefined) =>
    duration === undefined ? lines[line]! : rewriteDuration(lines[line]!, duration);
  const result: (string | null)[] = [...lines];
  for (const [index, duration] of changes) {
    const line = lineOfNote[index]!;
    result[line] = duration === null ? null : rewritten(line, duration);
  }
  if (!result.includes(null)) return result;

  // Of repeated lines only the last note survives; it takes the place of the first, where the author put it.
  const firstDropped = new Map<string, number>();
  notes.forEach(({ sourceLine }, index) => {
    const line = lineOfNote[index]!;
    const first = firstDropped.get(sourceLine);
    const duration = changes.get(index);
    if (duration === null) firstDropped.set(sourceLine, first ?? line);
    else if (first !== undefined) {
      result[first] = rewritten(first, duration);
      result[line] = null;
    }
  });
  return result;
}

function joinKept(lines: readonly (string | null)[]): string {
  const text = lines.filter((line) => line !== null).join("\n");
  // Without the text's last line, the line end before it would be left over.
  return lines.at(-1) === null ? text.replace(/\r$/, "") : text;
}
