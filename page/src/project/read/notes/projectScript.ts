import {
  DEFAULT_BEATS_PER_BAR,
  type MeterOrUnits,
  parseRavoScript,
  parseRavoScriptLine,
  type RavoScriptNote,
  resolveMeter,
  resolveRavoScriptNoteOverlaps,
} from "@corvane/midi-shared";
import { pageLogger } from "../../../log/pageLogger.ts";
import type { NoteOccurrence, NoteValues, ProjectedNote } from "../projectedNote.ts";

export const MIDI_NOTE_MIN = 0;
export const MIDI_NOTE_MAX = 127;

const NO_NOTES: readonly ProjectedNote[] = Object.freeze([]);

/** A note as a line says it. */
type WrittenNote = RavoScriptNote & NoteValues & { readonly occurrence: NoteOccurrence };

/** What is known of a text since it was read. */
interface ReadScript {
  readonly meter: MeterOrUnits;
  readonly noteCount: number;
  /** No note overlaps another of its pitch. */
  readonly isNormal: boolean;
}

/** Enough for the text before an edit and the one after it, whatever else is read between them. */
const REMEMBERED_SCRIPTS = 8;
const readScripts = new Map<string, ReadScript>();

/** Spares a long text another reading. Nothing is known of a text with lines that can't be read. */
export function knownScript(script: string, meter: MeterOrUnits): ReadScript | undefined {
  const known = readScripts.get(script);
  return known?.meter === meter ? known : undefined;
}

function rememberScript(script: string, known: ReadScript): void {
  readScripts.delete(script);
  const [oldest] = readScripts.size >= REMEMBERED_SCRIPTS ? readScripts.keys() : [];
  if (oldest !== undefined) readScripts.delete(oldest);
  readScripts.set(script, known);
}

/**
 * The notes that a script sounds, in order of start. Each is known by the line that wrote it: `"note:clip-7:line_3"`.
 * The key is the clip's id, or the track's for a text of its own.
 */
export function projectRavoScriptToNotesWithId(
  script: string,
  key?: string | number | null,
  meter: MeterOrUnits = DEFAULT_BEATS_PER_BAR,
): readonly ProjectedNote[] {
  if (!script) return NO_NOTES;
  const { sounding, swallowed } = soundingNotes(script, meter);
  const owner = key ?? "track_anon";
  const track = typeof key === "number" ? key : Number.parseInt(key ?? "", 10) || 1;
  return sounding.map(({ occurrence, pitch, startBeats, durationBeats, velocity }) => {
    const collapsed = swallowed.get(occurrence.line);
    return {
      pitch,
      startBeats,
      durationBeats,
      velocity,
      track,
      id: `note:${owner}:line_${occurrence.line}`,
      sourceLineIndex: occurrence.line,
      occurrence,
      ...(collapsed && { collapsed }),
      isPreview: false,
      previewType: null,
    };
  });
}

interface SoundingNotes {
  readonly sounding: readonly WrittenNote[];
  readonly swallowed: ReturnType<typeof swallowedLines>;
}

/** The texts that were read last: most clips of a long song are copies. Long ones would take much memory, and are rare. */
const soundingByText = new Map<string, SoundingNotes & { readonly meter: MeterOrUnits }>();
const REMEMBERED_TEXTS = 512;
const LONGEST_REMEMBERED = 5000;

function soundingNotes(script: string, meter: MeterOrUnits): SoundingNotes {
  const known = soundingByText.get(script);
  if (known && known.meter === meter) return known;
  const { written, isReadable } = readNoteLines(script, meter);
  const sounding = resolveRavoScriptNoteOverlaps(written);
  if (isReadable) {
    const isAsWritten = (note: WrittenNote) => note.durationBeats === note.occurrence.note.durationBeats;
    const isNormal = sounding.length === written.length && sounding.every(isAsWritten);
    rememberScript(script, { meter, noteCount: sounding.length, isNormal });
  }
  const read = { sounding, swallowed: swallowedLines(written, sounding) };
  if (script.length > LONGEST_REMEMBERED) return read;
  soundingByText.delete(script);
  const [oldest] = soundingByText.size >= REMEMBERED_TEXTS ? soundingByText.keys() : [];
  if (oldest !== undefined) soundingByText.delete(oldest);
  soundingByText.set(script, { ...read, meter });
  return read;
}

function readNoteLines(script: string, meterOrUnits: MeterOrUnits) {
  const meter = resolveMeter(meterOrUnits);
  const written: WrittenNote[] = [];
  const errors: string[] = [];
  const ordinalOf = countRepetitions();
  // A carriage return goes with the spaces at the line's end.
  script.split("\n").forEach((text, line) => {
    const element = parseRavoScriptLine(text, meter);
    if (element.type === "error") errors.push(element.error);
    if (element.type !== "note" || element.data.pitch === undefined) return;
    const { type, pitch, startBeats, durationBeats, velocity, sourceLine } = element.data;
    const note = { pitch, startBeats, durationBeats, velocity };
    const occurrence = { line, note, ordinal: ordinalOf(note) };
    written.push({ type, pitch, startBeats, durationBeats, velocity, sourceLine, occurrence });
  });
  if (errors.length > 0) pageLogger.warn("[projectRavoScriptToNotesWithId] Parse errors:", errors);
  return { written, isReadable: errors.length === 0 };
}

/** Two lines with the same key say the same: `"60|0|1|100"`. */
export const noteIdentityKey = ({ pitch, startBeats, durationBeats, velocity }: NoteValues): string =>
  `${pitch}|${startBeats}|${durationBeats}|${velocity}`;

/** Tells of each note how many before it were exactly the same. */
function countRepetitions(): (note: NoteValues) => number {
  // Making a key of a note takes longer than reading it: only notes with the same pitch and start need one.
  const firstAtPlace = new Map<number, NoteValues>();
  const counts = new Map<string, number>();
  return (note) => {
    const place = note.startBeats * 128 + note.pitch;
    const first = firstAtPlace.get(place);
    if (!first) {
      firstAtPlace.set(place, note);
      return 0;
    }
    const firstKey = noteIdentityKey(first);
    if (!counts.has(firstKey)) counts.set(firstKey, 1);
    const key = noteIdentityKey(note);
    const ordinal = counts.get(key) ?? 0;
    counts.set(key, ordinal + 1);
    return ordinal;
  };
}

/** By the lines that still sound: those of the same pitch just before them that don't any more. */
function swallowedLines(
  written: readonly WrittenNote[],
  sounding: readonly WrittenNote[],
): ReadonlyMap<number, readonly NoteOccurrence[]> {
  const swallowed = new Map<number, readonly NoteOccurrence[]>();
  if (written.length === sounding.length) return swallowed;
  const kept = new Set(sounding.map(({ occurrence }) => occurrence));
  const waiting = new Map<number, NoteOccurrence[]>();
  for (const { pitch, occurrence } of written.toSorted((a, b) => a.startBeats - b.startBeats)) {
    const before = waiting.get(pitch);
    if (!kept.has(occurrence)) {
      if (before) before.push(occurrence);
      else waiting.set(pitch, [occurrence]);
    } else if (before) {
      swallowed.set(occurrence.line, before);
      waiting.delete(pitch);
    }
  }
  return swallowed;
}

/** Rests count: whoever wrote one has begun. */
export function isRavoScriptEmpty(script: string, meter: MeterOrUnits = DEFAULT_BEATS_PER_BAR): boolean {
  if (!script.trim()) return true;
  const { notes, chords } = parseRavoScript(script, meter);
  return notes.length === 0 && chords.length === 0;
}
