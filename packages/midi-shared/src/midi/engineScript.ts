// Clip text to engine notes and back, without loss: what can't come back exactly is refused, never dropped.
import { isNonEmptyText } from "@corvane/sound-catalog";
import { parseRavoScript } from "../ravoscript/normalize.ts";
import { midiToNoteName } from "../ravoscript/noteName.ts";
import { durationBefore } from "../ravoscript/overlaps.ts";
import { DEFAULT_VELOCITY, parseRavoScriptLine } from "../ravoscript/parser.ts";
import { type MeterInfo, type MeterOrUnits, resolveMeter } from "../ravoscript/timeSignature.ts";
import { ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES, normalizeEngineTimingBeats } from "../ravoscript/timingGrid.ts";
import {
  type MidiEditIssue,
  type MidiEditResult,
  midiEditIssue,
  refuse,
  refused,
  sortMidiEditIssues,
} from "./editIssue.ts";
import { type EngineNote, frozenNotes } from "./engineTypes.ts";
import { validateFields, validateNote } from "./validation.ts";

/** The text of a clip as the agent inspected it. */
interface EngineSnapshot {
  /**
   * Becomes the scope of the note ids, so the same text under another snapshot id yields other
   * ids.
   */
  readonly id: string;
  readonly source: string;
  readonly meter?: MeterOrUnits;
}

/**
 * Lines count from 0 as readLines passes them: the third line of snapshot "a" gives
 * "note:a:line_2". An id names a place in one exact text, so a line inserted above shifts it.
 */
export function engineNoteId(scope: string, line: number): string {
  return `note:${scope}:line_${line}`;
}

/**
 * Works in stages, and each returns before the next one starts: stale text, bad id, content that
 * can't be kept, then fields out of range. Within a stage all issues are gathered, so the caller
 * learns of them together.
 */
export function decodeEngineSnapshot(
  source: string,
  snapshot: EngineSnapshot,
): MidiEditResult<{ readonly notes: readonly EngineNote[] }> {
  // Compares the exact text, so even a differing space at the end of a line makes the snapshot
  // stale.
  if (snapshot.source !== source) {
    const message = "RavoScript source does not match the inspected snapshot";
    return refuse("stale_snapshot", "snapshot.source", message);
  }
  if (!isNonEmptyText(snapshot.id)) {
    const message = "Snapshot id must be a non-empty opaque identifier";
    return refuse("invalid_id", "snapshot.id", message);
  }
  const script = readLines(source, snapshot);
  const losses = [...parseErrors(script.errors, "script.errors"), ...unsupportedContent(script)];
  if (losses.length > 0) return refused(losses);
  const invalid = script.notes.flatMap((note) => validateNote(note, `script.line[${note.sourceLine}]`));
  return invalid.length > 0 ? refused(invalid) : { ok: true, notes: frozenNotes(script.notes) };
}

/**
 * Sorts each line into notes, errors or a count. Nothing is refused here, but whatever doesn't
 * become a note leaves a trace that decodeEngineSnapshot turns into an issue.
 */
function readLines(source: string, { id, meter: meterOrUnits }: EngineSnapshot) {
  const meter = resolveMeter(meterOrUnits);
  const notes: EngineNote[] = [];
  const errors: string[] = [];
  const found = { chords: 0, rests: 0, comments: 0, blankLines: 0 };
  // Splitting an empty text gives one empty line, which would count as blank and have an empty
  // clip refused. A newline at the end of a text that isn't empty does add such a line.
  const lines = source === "" ? [] : source.split("\n");
  lines.forEach((text, line) => {
    const element = parseRavoScriptLine(text, meter);
    if (element.type === "error") errors.push(element.error);
    else if (element.type === "chord") found.chords += 1;
    else if (element.type === "empty") found[text.trim() ? "comments" : "blankLines"] += 1;
    else if (element.data.pitch === undefined) found.rests += 1;
    else {
      const { pitch, durationBeats, velocity } = element.data;
      const startBeats = normalizeEngineTimingBeats(element.data.startBeats);
      notes.push({ id: engineNoteId(id, line), pitch, startBeats, durationBeats, velocity, sourceLine: line });
    }
  });
  return { notes, errors, found };
}

/**
 * Yields one issue for each kind of content, with its count, and none for a count of 0.
 */
function unsupportedContent({ found }: ReturnType<typeof readLines>): MidiEditIssue[] {
  const issue = (path: string, message: string) => midiEditIssue("unsupported_content", `script.${path}`, message);
  const { chords, rests, comments, blankLines } = found;
  return [
    ...(chords
      ? [
          issue(
            "chords",
            `Structured MIDI engine does not support chord lines (${chords} found); write each chord as notes instead`,
          ),
        ]
      : []),
    ...(rests ? [issue("rests", `Structured MIDI engine cannot losslessly rewrite rest lines (${rests} found)`)] : []),
    ...(comments
      ? [issue("comments", `Structured MIDI engine cannot losslessly rewrite comment lines (${comments} found)`)]
      : []),
    ...(blankLines
      ? [issue("blankLines", `Structured MIDI engine cannot losslessly rewrite blank lines (${blankLines} found)`)]
      : []),
  ];
}

/** One line for each note, with all decimals of the timing grid: unlike the notation's own writer, this one is exact. */
export function serializeEngineNotes(notes: readonly EngineNote[], meterOrUnits?: MeterOrUnits): string {
  const meter = resolveMeter(meterOrUnits);
  return frozenNotes(notes)
    .map(({ pitch, startBeats, durationBeats, velocity }) => {
      const duration = fixedText(normalizeEngineTimingBeats(durationBeats), ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES);
      const line = `N: ${midiToNoteName(pitch)} @${positionText(startBeats, meter)} → ${duration}`;
      // The parser's default velocity is left unwritten; any other follows the duration after a
      // tilde.
      return velocity === DEFAULT_VELOCITY ? line : `${line} ~${velocity}`;
    })
    .join("\n");
}

/** A third of a dotted beat has no last decimal: three more than the grid has bring it back to the same grid step. */
function positionText(startBeats: number, { absoluteUnitsPerBar, absoluteUnitPerFeltBeat }: MeterInfo): string {
  // Bars and beats count from 1. With 4 units a bar and 1 a felt beat, a start of 5.5 falls in bar
  // 2 with 1.5 left over, hence "2:2.5". With 3 units a bar and 1.5 a felt beat, 3.5 leaves 0.5, a
  // third of a beat, so the beat is 1.333 and so on.
  const start = normalizeEngineTimingBeats(startBeats);
  const bar = Math.floor(start / absoluteUnitsPerBar) + 1;
  const beat = (start % absoluteUnitsPerBar) / absoluteUnitPerFeltBeat + 1;
  return `${bar}:${fixedText(beat, ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES + 3)}`;
}

function fixedText(value: number, decimals: number): string {
  // Drops zeros at the end, and the point if nothing follows it: "2.500" becomes "2.5" and
  // "10.000" becomes "10". It needs at least one decimal, for without a point "10" would shrink to
  // "1".
  return value.toFixed(decimals).replace(/\.?0+$/, "");
}

/** Cuts notes as the notation would. One that it would drop stays as it is, for the playback test to refuse. */
export function trimSamePitchOverlaps(notes: readonly EngineNote[], shortestPiece?: number): readonly EngineNote[] {
  // Holds for each pitch the start of the nearest later note. The walk goes from back to front, so
  // it relies on the notes being in order of their starts.
  const nextStart = new Map<number, number>();
  const trimmed = frozenNotes(notes)
    .toReversed()
    .map((note) => {
      const next = nextStart.get(note.pitch);
      // Stored after the lookup, or a note would find itself as the next one. With one pitch at 0
      // and 2, the note at 2 finds nothing and keeps its length, then the note at 0 finds 2.
      nextStart.set(note.pitch, note.startBeats);
      const durationBeats = next === undefined ? note.durationBeats : durationBefore(next, note, shortestPiece);
      return durationBeats === null ? note : { ...note, durationBeats };
    });
  // The list is still reversed here and the cut notes are new objects, so it goes through
  // frozenNotes again.
  return frozenNotes(trimmed);
}

/** Proves that a player will hear exactly these notes from the text. */
export function verifyPlaybackProjection(
  source: string,
  notes: readonly EngineNote[],
  meter?: MeterOrUnits,
): readonly MidiEditIssue[] {
  // Reads the text back with the notation's own parser, which takes the whole clip, unlike the
  // line by line reading in readLines. An empty result means that the text passed.
  const script = parseRavoScript(source, meter);
  if (script.errors.length > 0) return sortMidiEditIssues(parseErrors(script.errors, "source.playback.errors"));
  const heard = script.notes
    .filter((note) => note.pitch !== undefined)
    .map(({ pitch, startBeats, durationBeats, velocity }) => ({
      pitch,
      startBeats: normalizeEngineTimingBeats(startBeats),
      durationBeats: normalizeEngineTimingBeats(durationBeats),
      velocity,
    }));
  const path = (index: number) => `source.playback[${index}]`;
  const invalid = heard.flatMap((note, index) => validateFields(note, SOUNDING_FIELDS, path(index)));
  if (invalid.length > 0) return sortMidiEditIssues(invalid);
  const expected = frozenNotes(notes);
  // Has to come before the comparison below, which pairs notes by index and takes for granted that
  // each expected note has a partner.
  if (heard.length !== expected.length) {
    const message = `Playback projection collapsed ${expected.length} engine note(s) to ${heard.length}; transform cannot preserve same-pitch/onset collisions`;
    return [midiEditIssue("unsupported_content", "source.playback", message)];
  }
  const message = "Playback projection does not preserve transform note fields";
  // Pairs the two lists by position, so a note that is right but in another place counts as a
  // difference too.
  return sortMidiEditIssues(
    expected.flatMap((note, index) =>
      soundsLike(note, heard[index]!) ? [] : [midiEditIssue("unsupported_content", path(index), message)],
    ),
  );
}

/**
 * The one list of what counts as audible: the type below, soundsLike and the check of the notes
 * read back all follow it. Ids and source lines stay out, as they don't affect the sound.
 */
const SOUNDING_FIELDS = ["pitch", "startBeats", "durationBeats", "velocity"] as const;

type SoundingNote = { readonly [Field in (typeof SOUNDING_FIELDS)[number]]?: number | undefined };

/**
 * Strict equality without tolerance, so times should be on the timing grid beforehand: 0.1 + 0.2
 * would not match 0.3. A field missing on both sides counts as equal.
 */
export function soundsLike(note: SoundingNote, other: SoundingNote): boolean {
  return SOUNDING_FIELDS.every((field) => note[field] === other[field]);
}

/**
 * The index is the place in the list of errors, not a line of the clip. Paths are later sorted as
 * text, which puts "script.errors[10]" before "script.errors[2]".
 */
function parseErrors(errors: readonly string[], path: string): MidiEditIssue[] {
  return errors.map((message, index) => midiEditIssue("parse_error", `${path}[${index}]`, message));
}
