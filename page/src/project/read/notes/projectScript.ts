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
type WrittenNote = RavoScriptNote & NoteValues & { readonly line: number };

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
  const written = readNoteLines(script, meter);
  const occurrences = occurrencesOf(written);
  const sounding = resolveRavoScriptNoteOverlaps(written);
  const swallowed = swallowedLines(written, sounding);
  const owner = key ?? "track_anon";
  const track = typeof key === "number" ? key : Number.parseInt(key ?? "", 10) || 1;
  return sounding.map(({ line, pitch, startBeats, durationBeats, velocity }) => {
    const collapsed = swallowed.get(line)?.map((each) => occurrences.get(each)!);
    return {
      pitch,
      startBeats,
      durationBeats,
      velocity,
      track,
      id: `note:${owner}:line_${line}`,
      sourceLineIndex: line,
      occurrence: occurrences.get(line)!,
      ...(collapsed && { collapsed }),
      isPreview: false,
      previewType: null,
    };
  });
}

function readNoteLines(script: string, meterOrUnits: MeterOrUnits): WrittenNote[] {
  const meter = resolveMeter(meterOrUnits);
  const notes: WrittenNote[] = [];
  const errors: string[] = [];
  for (const [line, text] of script.split(/\r?\n/).entries()) {
    const element = parseRavoScriptLine(text, meter);
    if (element.type === "error") errors.push(element.error);
    if (element.type !== "note" || element.data.pitch === undefined) continue;
    const { type, pitch, startBeats, durationBeats, velocity, sourceLine } = element.data;
    notes.push({ type, pitch, startBeats, durationBeats, velocity, sourceLine, line });
  }
  if (errors.length > 0) pageLogger.warn("[projectRavoScriptToNotesWithId] Parse errors:", errors);
  return notes;
}

/** Two lines with the same key say the same: `"60|0|1|100"`. */
export const noteIdentityKey = ({ pitch, startBeats, durationBeats, velocity }: NoteValues): string =>
  `${pitch}|${startBeats}|${durationBeats}|${velocity}`;

function occurrencesOf(written: readonly WrittenNote[]): ReadonlyMap<number, NoteOccurrence> {
  const counts = new Map<string, number>();
  return new Map(
    written.map(({ line, pitch, startBeats, durationBeats, velocity }) => {
      const note = { pitch, startBeats, durationBeats, velocity };
      const key = noteIdentityKey(note);
      const ordinal = counts.get(key) ?? 0;
      counts.set(key, ordinal + 1);
      return [line, { line, note, ordinal }];
    }),
  );
}

/** For the lines that still sound: those of the same pitch just before them that don't any more. */
function swallowedLines(
  written: readonly WrittenNote[],
  sounding: readonly WrittenNote[],
): ReadonlyMap<number, readonly number[]> {
  const swallowed = new Map<number, readonly number[]>();
  if (written.length === sounding.length) return swallowed;
  const kept = new Set(sounding.map(({ line }) => line));
  const waiting = new Map<number, number[]>();
  for (const { pitch, line } of written.toSorted((a, b) => a.startBeats - b.startBeats)) {
    const lines = waiting.get(pitch) ?? [];
    if (!kept.has(line)) {
      waiting.set(pitch, [...lines, line]);
    } else if (lines.length > 0) {
      swallowed.set(line, lines);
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
