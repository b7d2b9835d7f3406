/*
 * Renders a chosen part, or all of them, within a range of bars as lines of notation that fit a
 * character budget. The facts of the file give the meter segments, and both give the summary,
 * against which the requested part and bars are checked. Each note is then placed and written
 * once, and its line keeps its bar and segment. From these lines a reading can be composed for any
 * last bar, which is how the budget cut tries shorter ranges without going back to the notes.
 */
import type { BarRange, MidiWindowReading } from "@corvane/agent-contracts";
import { decimalText, roundToThousandth } from "../ravoscript/decimalText.ts";
import { serializeNoteAt } from "../ravoscript/serializer.ts";
import { countsFileBars, type MeterSegment, positionAt, segmentsOfFacts } from "./fileTimeline.ts";
import { type MidiFileFacts, type MidiPartFacts, type MidiReadOptions, readMidiFileFacts } from "./midiFileFacts.ts";
import { type MidiFileSummary, summaryOfFacts } from "./midiFileSummary.ts";
import { unpackedNotes } from "./packedNotes.ts";
import { truncateToBudget } from "./readingBudget.ts";

export interface MidiReadingOptions extends MidiReadOptions {
  /** Counted from 1; absent for all parts. */
  readonly part?: number | undefined;
  /**
   * Counted from 1, with both ends included; absent for the whole file. An end behind the file's
   * last bar is accepted and pulled back to it.
   */
  readonly bars?: BarRange | undefined;
  readonly maxChars: number;
  /** Makes a name from the file fit for a line of its own. */
  readonly cleanName: (name: string) => string;
}

export interface MidiFileReading extends MidiWindowReading {
  readonly summary: MidiFileSummary;
}

type MidiReadingResult =
  | { readonly ok: true; readonly reading: MidiFileReading }
  | {
      readonly ok: false;
      readonly reason: "part_out_of_range" | "bars_out_of_range";
      /**
       * Describes the whole file even in a refusal, so a caller can see which parts and bars
       * exist.
       */
      readonly summary: MidiFileSummary;
    };

interface NoteLine {
  readonly text: string;
  readonly bar: number;
  /**
   * Index into the list of meter segments, which decides when a new meter line is due.
   */
  readonly segment: number;
}

interface PartSection {
  readonly header: string;
  /**
   * Must stay in the order of their bars, since composing stops at the first note behind the
   * range.
   */
  readonly notes: readonly NoteLine[];
}

/**
 * The notes of a MIDI file, bar by bar in the notation, as far as they fit into so many characters:
 *
 *   // Part 1 "Lead" — Clarinet, ch 1, 2 notes
 *   N: C4 @1:1 → 1
 *   N: E4 @1:2.5 → 0.5 ~80
 */
export function renderMidiFileRavoScript(
  source: MidiFileFacts | Uint8Array,
  options: MidiReadingOptions,
): MidiReadingResult {
  // Facts that were read before are taken as they are; the read options matter only for bytes.
  const facts = source instanceof Uint8Array ? readMidiFileFacts(source, options) : source;
  const segments = segmentsOfFacts(facts);
  const summary = summaryOfFacts(facts, segments);
  const { part, maxChars, cleanName } = options;
  if (part !== undefined && !facts.parts[part - 1]) return { ok: false, reason: "part_out_of_range", summary };

  // An empty file has a length of 0 bars but is still read as having bar 1, so the default range
  // stays valid.
  const lengthBars = Math.max(1, summary.lengthBars);
  const { start, end } = options.bars ?? { start: 1, end: lengthBars };
  if (start < 1 || start > lengthBars) return { ok: false, reason: "bars_out_of_range", summary };
  // In a file of 12 bars, 5 to 500 becomes 5 to 12. An end before the start is raised to it, so 5
  // to 3 becomes bar 5 alone.
  const bars = { start, end: Math.max(start, Math.min(end, lengthBars)) };

  // The summary's parts are mapped one to one from the facts' parts, so one index serves both.
  // Skipping parts here, rather than filtering first, keeps a part's number when it is read alone.
  const sections = summary.parts.flatMap((described, index) => {
    if (part !== undefined && part !== index + 1) return [];
    const notes = partReadingLines(facts.parts[index]!, bars, segments, facts.ppq);
    return { header: partHeader(described, index + 1, cleanName), notes };
  });
  const { lines, truncated } = truncateToBudget(
    (throughBar) => composeReading(sections, segments, { start, end: throughBar }),
    bars,
    maxChars,
  );
  // These are the bars as clipped to the file, not as shortened by the budget; a cut is told in
  // the truncation instead.
  const selection = { part: part ?? null, bars };
  return { ok: true, reading: { summary, selection, ravoscript: lines.join("\n"), ...(truncated && { truncated }) } };
}

export function partHeader(
  { name, instrument, percussion, channel, noteCount }: MidiFileSummary["parts"][number],
  number: number,
  cleanName: (name: string) => string,
): string {
  const label = cleanName(name).replaceAll('"', "'");
  const player = percussion ? "percussion" : cleanName(instrument);
  // The count is that of the whole part, whatever bars are read. A missing instrument or channel
  // drops out together with its comma.
  const details = [player, channel === null ? "" : `ch ${channel}`, `${noteCount} notes`];
  return `// Part ${number}${label && ` "${label}"`} — ${details.filter(Boolean).join(", ")}`;
}

/** The notes that begin in these bars. */
export function partReadingLines(
  { notes }: MidiPartFacts,
  { start: firstBar, end: lastBar }: BarRange,
  segments: readonly MeterSegment[],
  ppq: number,
): NoteLine[] {
  const lines: NoteLine[] = [];
  for (const { start, length, note, velocity } of unpackedNotes(notes)) {
    const position = positionAt(start, segments, ppq);
    // Ending the loop here relies on the notes coming in the order of their starts.
    if (position.bar > lastBar) break;
    if (position.bar < firstBar) continue;
    // The length isn't cut at the window's last bar, so a note of 8 beats that begins in it is
    // written with all 8.
    const text = serializeNoteAt({ pitch: note, durationBeats: length / ppq, velocity }, position);
    lines.push({ text, bar: position.bar, segment: position.segment });
  }
  return lines;
}

/** Meters are told where they change, and where a clip would count other bars than the file does. */
export function composeReading(
  sections: readonly PartSection[],
  segments: readonly MeterSegment[],
  bars: BarRange,
): string[] {
  // A single segment needs no meter line as long as a clip counts its bars as the file does.
  const tellsMeters = segments.length > 1 || !countsFileBars(segments[0]!);
  const lines: string[] = [];
  for (const { header, notes } of sections) {
    lines.push(header);
    // Matches no segment, so each part tells its first meter anew. A segment in which the part has
    // no note gets no line.
    let told = -1;
    for (const { text, bar, segment } of notes) {
      if (bar > bars.end) break;
      if (tellsMeters && segment !== told) lines.push(meterHeader(segment, segments, bars));
      told = segment;
      lines.push(text);
    }
  }
  return lines;
}

export function meterHeader(index: number, segments: readonly MeterSegment[], bars: BarRange): string {
  const segment = segments[index]!;
  const { numerator, denominator, meter } = segment;
  const first = Math.max(segment.bar, bars.start);
  // With segments from bars 1 and 3 and a window of 1 to 4, the first one ends at bar 2. The last
  // segment has no successor and ends with the window.
  const last = Math.min((segments[index + 1]?.bar ?? Number.POSITIVE_INFINITY) - 1, bars.end);
  const range = first === last ? `bar ${first}` : `bars ${first}–${last}`;
  const header = `// ${range} · ${numerator}/${denominator}`;
  if (countsFileBars(segment)) return header;
  const studioBar = formatQuarterNotes(meter.absoluteUnitsPerBar);
  // Converts the file's bar to quarter notes: 3/8 gives 3 * 4 / 8 = 1.5.
  const fileBar = formatQuarterNotes((numerator * 4) / denominator);
  return `${header} · bars of ${studioBar} quarter notes, as a Studio clip in ${meter.timeSignature} counts them (the file's bar is ${fileBar})`;
}

export function formatQuarterNotes(quarterNotes: number): string {
  return decimalText(roundToThousandth(quarterNotes));
}
