/*
 * Turns a script into its notes and a revision, and answers which note a line writes and which
 * address a note has. Edits name their notes by these addresses, which carry the revision they
 * were read from. Both lookups are built at the first call and kept for that projection object, so
 * a projection must not be changed once it is made.
 */
import {
  buildScriptRevision,
  getClipProjectedNotes,
  type NoteAddress,
  type ProjectedNote,
  type ScriptRevision,
} from "@corvane/page/project/read";

/** A text and the notes that its lines write. */
export interface ScriptProjection {
  readonly notes: readonly ProjectedNote[];
  readonly revision: ScriptRevision;
}

export function projectScriptRevision(entityId: string, source: string, timeSignature: string): ScriptProjection {
  const notes = getClipProjectedNotes(entityId, source, timeSignature);
  return { notes, revision: buildScriptRevision(entityId, source, notes) };
}

/** The note's own line, and those that it swallowed: to the musician they are one note. */
export const noteOccurrenceLines = ({ occurrence, collapsed = [] }: ProjectedNote): readonly number[] =>
  [occurrence, ...collapsed].map(({ line }) => line);

type NotesByLine = ReadonlyMap<number, ProjectedNote>;
/**
 * Held weakly, so a lookup goes when its projection does.
 */
const linesOfNotes = new WeakMap<ScriptProjection, NotesByLine>();

export function noteByLine(projection: ScriptProjection): NotesByLine {
  const known = linesOfNotes.get(projection);
  if (known) return known;
  const byLine = new Map<number, ProjectedNote>();
  for (const note of projection.notes) {
    for (const line of noteOccurrenceLines(note)) byLine.set(line, note);
  }
  linesOfNotes.set(projection, byLine);
  return byLine;
}

const addressesOfNotes = new WeakMap<ScriptProjection, ReadonlyMap<string, NoteAddress>>();

/** Where each note stands, by its id. */
export function noteAddressesById(projection: ScriptProjection): ReadonlyMap<string, NoteAddress> {
  const known = addressesOfNotes.get(projection);
  if (known) return known;
  const { notes, revision } = projection;
  // Only the note's own occurrence is in its address, not the lines it swallowed.
  const byId = new Map(notes.map(({ id, occurrence }) => [id, { revision, occurrence }]));
  addressesOfNotes.set(projection, byId);
  return byId;
}

/** In the order of the ids. */
export function addressesOfNoteIds(projection: ScriptProjection, noteIds: Iterable<string>): readonly NoteAddress[] {
  const byId = noteAddressesById(projection);
  // Repeated and unknown ids are left out, so an index here needn't match one in `noteIds`.
  return Array.from(new Set(noteIds), (id) => byId.get(id)).filter((address) => address !== undefined);
}
