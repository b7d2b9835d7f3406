import { rewriteDuration } from "./duration.ts";
import { resolveRavoScriptNoteOverlaps } from "./overlaps.ts";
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
  return normalizeRavoScriptLines(source, meterOrUnits).source;
}

/** Resolves the overlaps in a clip's text and keeps everything else of it as it was written. */
export function normalizeRavoScriptLines(
  source: string,
  meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR,
): NormalizedRavoScript {
  // A carriage return stays with its line and so comes out as it went in.
  const lines = source.split("\n");
  const changes = changesByOverlaps(readNoteLines(lines, resolveMeter(meterOrUnits)));
  const kept: string[] = [];
  const lineMap = new Map<number, number>();
  lines.forEach((line, number) => {
    const duration = changes.get(number);
    if (duration === "dropped") return;
    lineMap.set(number, kept.length);
    kept.push(duration === undefined ? line : rewriteDuration(line, duration));
  });
  const text = kept.join("\n");
  const endsEarlier = changes.get(lines.length - 1) === "dropped";
  return { source: endsEarlier ? text.replace(/\r$/, "") : text, lineMap };
}

/** The content of a new, empty clip. */
export const EMPTY_RAVOSCRIPT = normalizeRavoScript("");

type AuthoredNote = RavoScriptNote & { readonly line: number };

function readNoteLines(lines: readonly string[], meter: MeterInfo): AuthoredNote[] {
  const notes: AuthoredNote[] = [];
  lines.forEach((text, line) => {
    const element = parseRavoScriptLine(text, meter);
    if (element.type === "note") notes.push({ ...element.data, line });
  });
  return notes;
}

/** The note lines that don't stay as they are: each with its new duration, or dropped. */
function changesByOverlaps(authored: readonly AuthoredNote[]): Map<number, number | "dropped"> {
  const survivors = new Map(resolveRavoScriptNoteOverlaps(authored).map((note) => [note.line, note.durationBeats]));
  const changes = new Map<number, number | "dropped">();
  const firstDropped = new Map<string, number>();
  for (const { line, sourceLine, durationBeats } of authored) {
    const duration = survivors.get(line);
    // Of repeated lines only the last note survives; it takes the place of the first, where the author put it.
    const place = firstDropped.get(sourceLine) ?? line;
    if (duration === undefined || place !== line) changes.set(line, "dropped");
    if (duration === undefined) firstDropped.set(sourceLine, place);
    else if (duration !== durationBeats) changes.set(place, duration);
    else changes.delete(place);
  }
  return changes;
}
