// An edit of notes is an edit of the lines that wrote them. These functions give the new text and say where each line
// has gone, so that whatever is selected stays so.

import { type MeterOrUnits, serializePitchNote } from "@corvane/midi-shared";
import {
  type NoteAddress,
  type NoteValues,
  type ProjectedNote,
  type RewrittenScript,
  resolveOccurrenceLines,
  rewriteScriptLines,
  type StaleOccurrences,
} from "@corvane/page/project/read";
import { insertNoteLinesInTimeOrder } from "./insertNoteLines.ts";
import { noteByLine, noteOccurrenceLines, type ScriptProjection } from "./scriptProjection.ts";

export interface NoteEdit {
  readonly address: NoteAddress;
  readonly changes: Partial<NoteValues>;
}

export interface ScriptEdit {
  readonly edited: RewrittenScript;
  /** How many notes were rewritten or removed. */
  readonly notesTouched: number;
  /** How many there are then, if none comes to lie on another. */
  readonly noteCount: number;
  /** From the line by which an edited note was known to the one that it is written in now, both of the old text. */
  readonly keptLines: ReadonlyMap<number, number>;
  /** Of the new text, in the order in which the notes were given. */
  readonly createdLines: readonly number[];
}

/** Refused as a whole when one of the notes can't be found any more. */
export type ScriptEditResult =
  { readonly ok: true; readonly edit: ScriptEdit } | { readonly ok: false; readonly stale: StaleOccurrences };

/** The first edit of a note counts. A note whose values stay keeps its line to the letter. */
export function editNotesByAddress(
  projection: ScriptProjection,
  edits: readonly NoteEdit[],
  meter: MeterOrUnits,
): ScriptEditResult {
  const { source } = projection.revision;
  const resolved = resolveOccurrenceLines(
    edits.map(({ address }) => address),
    projection.revision,
  );
  if (!resolved.ok) return resolved;
  const texts = source.split(/\r?\n/);
  const byLine = noteByLine(projection);
  const handled = new Set<ProjectedNote>();
  const replace = new Map<number, string>();
  const remove: number[] = [];
  const keptLines = new Map<number, number>();
  for (const [index, { changes }] of edits.entries()) {
    const line = resolved.lines[index]!;
    const note = byLine.get(line);
    if (!note || handled.has(note)) continue;
    handled.add(note);
    const text = changedNoteLine(note, changes, meter);
    if (text === null || text.trim() === texts[line]?.trim()) continue;
    replace.set(line, text);
    remove.push(...noteOccurrenceLines(note).filter((each) => each !== line));
    keptLines.set(note.occurrence.line, line);
  }
  const edited = rewriteScriptLines(source, { remove, replace });
  const noteCount = projection.notes.length;
  return { ok: true, edit: { edited, notesTouched: replace.size, noteCount, keptLines, createdLines: [] } };
}

export function deleteNotesByAddress(
  projection: ScriptProjection,
  addresses: readonly NoteAddress[],
): ScriptEditResult {
  const resolved = resolveOccurrenceLines(addresses, projection.revision);
  if (!resolved.ok) return resolved;
  const byLine = noteByLine(projection);
  const notes = new Set(resolved.lines.map((line) => byLine.get(line)).filter((note) => note !== undefined));
  const remove = Array.from(notes).flatMap(noteOccurrenceLines);
  const edited = rewriteScriptLines(projection.revision.source, { remove });
  const noteCount = projection.notes.length - notes.size;
  return { ok: true, edit: { edited, notesTouched: notes.size, noteCount, keptLines: new Map(), createdLines: [] } };
}

/** Changes nothing: what notes are added to. */
export const emptyScriptEdit = (projection: ScriptProjection): ScriptEditResult => deleteNotesByAddress(projection, []);

export function appendCreatedNotes(
  result: ScriptEditResult,
  notes: readonly NoteValues[],
  meter: MeterOrUnits,
): ScriptEditResult {
  if (!result.ok || notes.length === 0) return result;
  const { edit } = result;
  const entries = notes.map((note) => ({ text: serializePitchNote(note, meter), startBeats: note.startBeats }));
  const inserted = insertNoteLinesInTimeOrder(edit.edited.source, entries, meter);
  const { source, lineMap, insertedLines } = inserted;
  const moved = edit.createdLines.map((line) => lineMap.get(line)).filter((line) => line !== undefined);
  return {
    ok: true,
    edit: {
      ...edit,
      edited: { source, lineMap: composeLineMaps(edit.edited.lineMap, lineMap) },
      noteCount: edit.noteCount + notes.length,
      createdLines: [...moved, ...insertedLines],
    },
  };
}

/** Where lines go that are moved twice. */
function composeLineMaps(
  first: ReadonlyMap<number, number>,
  second: ReadonlyMap<number, number>,
): ReadonlyMap<number, number> {
  const composed = new Map<number, number>();
  for (const [line, between] of first) {
    const last = second.get(between);
    if (last !== undefined) composed.set(line, last);
  }
  return composed;
}

function changedNoteLine(note: ProjectedNote, changes: Partial<NoteValues>, meter: MeterOrUnits): string | null {
  const { pitch, startBeats, durationBeats, velocity } = note;
  const next = { pitch, startBeats, durationBeats, velocity, ...definedValues(changes) };
  const isSame =
    next.pitch === pitch &&
    next.startBeats === startBeats &&
    next.durationBeats === durationBeats &&
    next.velocity === velocity;
  return isSame ? null : serializePitchNote(next, meter);
}

const definedValues = (changes: Partial<NoteValues>): Partial<NoteValues> =>
  Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));
