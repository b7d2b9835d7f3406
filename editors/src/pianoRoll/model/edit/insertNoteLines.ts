import { type MeterOrUnits, parseTimePosition, resolveMeter, TIME_POSITION_REGEX } from "@corvane/midi-shared";

interface NoteLineEntry {
  readonly text: string;
  readonly startBeats: number;
}

interface InsertedNoteLines {
  readonly source: string;
  readonly insertedLines: readonly number[];
  /** Where each old line has gone. */
  readonly lineMap: ReadonlyMap<number, number>;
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
  // The notation rounds: as written, notes with the same start compare as equal.
  const startOf = ({ text, startBeats }: NoteLineEntry) => startOfNoteLine(text, meter) ?? startBeats;
  const waiting = entries
    .map((entry, index) => ({ text: entry.text, startBeats: startOf(entry), index }))
    .sort((one, other) => one.startBeats - other.startBeats);

  const lines: string[] = [];
  const lineMap = new Map<number, number>();
  const insertedLines: number[] = [];
  let next = 0;
  /** Without a beat, all that are left. */
  function insertBefore(beat = Number.POSITIVE_INFINITY) {
    for (; next < waiting.length; next++) {
      const { text, startBeats, index } = waiting[next]!;
      if (startBeats >= beat) return;
      insertedLines[index] = lines.length;
      lines.push(text);
    }
  }
  for (const [from, text] of texts.entries()) {
    // Only notes and rests decide where others go.
    const startBeats = startOfNoteLine(text, meter);
    if (startBeats !== null) insertBefore(startBeats);
    lineMap.set(from, lines.length);
    lines.push(text);
  }
  insertBefore();
  // What stood behind the last line end stands there still.
  if (!lineMap.has(lineCount - 1)) lineMap.set(lineCount - 1, lines.length);
  const text = lines.join("\n");
  return { source: text.endsWith("\n") ? text : `${text}\n`, insertedLines, lineMap };
}

function startOfNoteLine(text: string, meter: MeterOrUnits): number | null {
  const line = text.trim();
  const place = line.startsWith("N:") && TIME_POSITION_REGEX.exec(line);
  return place ? parseTimePosition(place[0], meter) : null;
}
