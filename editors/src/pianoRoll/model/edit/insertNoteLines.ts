import { type MeterOrUnits, parseTimePosition, resolveMeter, TIME_POSITION_REGEX } from "@corvane/midi-shared";

export interface NoteLineEntry {
  readonly text: string;
  readonly startBeats: number;
}

export interface InsertedNoteLines {
  readonly source: string;
  readonly insertedLines: readonly number[];
  /** Where each old line has gone. */
  readonly lineMap: ReadonlyMap<number, number>;
}

interface Line {
  readonly text: string;
  /** Its old number; null for one that was inserted. */
  readonly from: number | null;
  /** Only notes and rests decide where others go. */
  readonly startBeats: number | null;
}

/** Puts each note before the first one that begins later. Comments and chords stay where they are. */
export function insertNoteLinesInTimeOrder(
  source: string,
  entries: readonly NoteLineEntry[],
  meterOrUnits: MeterOrUnits,
): InsertedNoteLines {
  const meter = resolveMeter(meterOrUnits);
  const texts = source.replaceAll("\r", "").split("\n");
  const lineCount = texts.length;
  if (texts.at(-1) === "") texts.pop();
  const lines: Line[] = texts.map((text, from) => ({ text, from, startBeats: startOfNoteLine(text, meter) }));

  const inserted = entries.map(({ text, startBeats }): Line => {
    // The notation rounds: as written, notes with the same start compare as equal.
    const written = startOfNoteLine(text, meter) ?? startBeats;
    const line = { text, from: null, startBeats: written };
    const later = lines.findIndex((other) => other.startBeats !== null && other.startBeats > written);
    lines.splice(later < 0 ? lines.length : later, 0, line);
    return line;
  });

  const places = new Map(lines.map((line, place) => [line, place]));
  const lineMap = new Map<number, number>();
  for (const [line, place] of places) if (line.from !== null) lineMap.set(line.from, place);
  // What stood behind the last line end stands there still.
  if (!lineMap.has(lineCount - 1)) lineMap.set(lineCount - 1, lines.length);
  const text = lines.map((line) => line.text).join("\n");
  return {
    source: text.endsWith("\n") ? text : `${text}\n`,
    insertedLines: inserted.map((line) => places.get(line)!),
    lineMap,
  };
}

function startOfNoteLine(text: string, meter: MeterOrUnits): number | null {
  const line = text.trim();
  const place = line.startsWith("N:") && TIME_POSITION_REGEX.exec(line);
  return place ? parseTimePosition(place[0], meter) : null;
}
