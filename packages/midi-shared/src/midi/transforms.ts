/*
 * Applies a list of note operations to a copy of the notes, held in a map by id. Each operation is
 * validated and then changes that one map, so it sees what the earlier ones did. The helpers
 * return a list of issues, where an empty list means the change was made, and they look for
 * problems before they write. The finished notes are put in order and validated once more.
 * transformAdapter.ts runs this for single operations while it resolves targets, then again for
 * the whole list.
 */
import { exactGridBeats, normalizeEngineTimingBeats } from "../ravoscript/timingGrid.ts";
import { type MidiEditIssue, type MidiEditResult, midiEditIssue, refuse, refused } from "./editIssue.ts";
import { type EngineNote, frozenNotes, type NoteOperation } from "./engineTypes.ts";
import { humanizeNotes } from "./humanize.ts";
import { validateNoteOperation, validateNotes } from "./validation.ts";

type WorkingNotes = Map<string, EngineNote>;
type Issues = readonly MidiEditIssue[];

/** Applies all operations in order, or none of them. The result is in note order. */
export function applyNoteOperations(
  notes: readonly EngineNote[],
  operations: readonly NoteOperation[],
): MidiEditResult<{ readonly notes: readonly EngineNote[] }> {
  const inputIssues = validateNotes(notes, "input");
  if (inputIssues.length > 0) return refused(inputIssues);
  if (!Array.isArray(operations)) {
    return refuse("invalid_operation", "operations", "Operations must be an array");
  }
  // The map belongs to this call and changed notes are new objects, so a refusal halfway leaves
  // the caller's notes as they were.
  const working: WorkingNotes = new Map(notes.map((note) => [note.id, note]));
  for (const [index, operation] of operations.entries()) {
    const path = `operations[${index}]`;
    const invalid = validateNoteOperation(operation, path);
    // An operation that fails its own validation never touches the map.
    const issues = invalid.length > 0 ? invalid : applyOperation(working, operation, path);
    if (issues.length > 0) return refused(issues);
  }
  const result = frozenNotes(working.values());
  // Pitches that operations compute are judged only here. Within one call a transposition may pass
  // 127 if a later one brings the note back, but 64 + 64 = 128 at the end refuses everything.
  const issues = validateNotes(result);
  return issues.length > 0 ? refused(issues) : { ok: true, notes: result };
}

/** Changes the working notes, or gives the issues and leaves them alone. */
function applyOperation(working: WorkingNotes, operation: NoteOperation, path: string): Issues {
  switch (operation.kind) {
    case "insert":
      return addNotes(working, operation.notes, path, "already exists");
    case "update": {
      const note = working.get(operation.noteId);
      if (!note) return [missingNote(operation.noteId, `${path}.noteId`)];
      // Picking the four fields by name keeps a patch from changing the id, which must go on
      // matching the map's key.
      const { pitch, startBeats, durationBeats, velocity } = { ...note, ...operation.patch };
      working.set(note.id, { ...note, pitch, startBeats, durationBeats, velocity });
      return [];
    }
    case "transpose":
      return changeSelected(working, operation.noteIds, path, (selected) =>
        selected.map((note) => ({ ...note, pitch: note.pitch + operation.semitones })),
      );
    case "quantize":
      // Only the start moves. The length stays, so the end of the note shifts with it.
      return changeSelected(working, operation.noteIds, path, (selected) =>
        selected.map((note) => ({
          ...note,
          startBeats: quantizeStart(note.startBeats, exactGridBeats(operation.gridBeats), operation.strength),
        })),
      );
    case "humanize":
      // Gets all the notes and not just the selected ones, because a note that moves must also
      // keep its distance from those that stay.
      return changeSelected(working, operation.noteIds, path, (selected) =>
        humanizeNotes([...working.values()], new Set(selected.map((note) => note.id)), operation),
      );
    case "duplicate":
      return duplicateNotes(working, operation, path);
    case "delete": {
      const selection = resolveNoteIds(working, operation.noteIds, path);
      if (!selection.ok) return selection.errors;
      for (const id of selection.ids) working.delete(id);
      return [];
    }
    case "replaceRange": {
      const { startBeat, endBeat, notes } = operation;
      // Decided by the start alone: a note from beat 0 to 2 stays when [1, 4) is replaced, though
      // it reaches into the range.
      const staying = [...working.values()].filter(({ startBeats }) => startBeats < startBeat || startBeats >= endBeat);
      // Built apart from the working map, so new notes may reuse the ids of removed ones and a
      // clash changes nothing.
      const replaced: WorkingNotes = new Map(staying.map((note) => [note.id, note]));
      const issues = addNotes(replaced, notes, path, "already exists outside the replaced range");
      if (issues.length > 0) return issues;
      // The caller holds this same map, so it has to be refilled in place; assigning another one
      // would be lost.
      working.clear();
      for (const [id, note] of replaced) working.set(id, note);
      return [];
    }
  }
}

/** The ids an operation works on: every note when it names none. */
export function resolveNoteIds(
  working: ReadonlyMap<string, EngineNote>,
  noteIds: readonly string[] | undefined,
  path: string,
): MidiEditResult<{ readonly ids: readonly string[] }> {
  // Only an absent list means every note. An empty array selects none, so a delete with [] removes
  // nothing. The keys are copied, which lets the caller delete while going through them.
  if (!noteIds) return { ok: true, ids: [...working.keys()] };
  const issues = noteIds.flatMap((id, index) =>
    working.has(id) ? [] : [missingNote(id, `${path}.noteIds[${index}]`)],
  );
  return issues.length > 0 ? refused(issues) : { ok: true, ids: noteIds };
}

/** Moves a start toward the nearest line of the grid, all the way at strength 1. */
export function quantizeStart(startBeats: number, gridBeats: number, strength = 1): number {
  // Math.round sends a tie to the later line: 0.375 on a grid of 0.25 is 1.5 steps and becomes
  // 0.5.
  const target = Math.round(startBeats / gridBeats) * gridBeats;
  // Strength is the share of the way covered: 3.9 with its line at 4 goes to 3.95 at 0.5.
  return normalizeEngineTimingBeats(Math.max(0, startBeats + (target - startBeats) * strength));
}

function changeSelected(
  working: WorkingNotes,
  noteIds: readonly string[] | undefined,
  path: string,
  change: (selected: EngineNote[]) => EngineNote[],
): Issues {
  const selection = resolveNoteIds(working, noteIds, path);
  if (!selection.ok) return selection.errors;
  // The ids were resolved above, so each lookup finds a note. The change must keep the ids, since
  // a different one would add a note instead of replacing it.
  for (const note of change(selection.ids.map((id) => working.get(id)!))) working.set(note.id, note);
  return [];
}

function addNotes(working: WorkingNotes, notes: readonly EngineNote[], path: string, taken: string): Issues {
  const issues = notes.flatMap(({ id }, index) =>
    working.has(id) ? [midiEditIssue("duplicate_id", `${path}.notes[${index}].id`, `Note id "${id}" ${taken}`)] : [],
  );
  // Written only once every id has proved free, so a clash on the last note doesn't leave the
  // first ones behind.
  if (issues.length === 0) for (const note of notes) working.set(note.id, note);
  return issues;
}

function duplicateNotes(
  working: WorkingNotes,
  { items }: Extract<NoteOperation, { kind: "duplicate" }>,
  path: string,
): Issues {
  const issues: MidiEditIssue[] = [];
  // Copies wait here until all items are checked, so an item can't use a copy made by the same
  // operation as its source.
  const copies: EngineNote[] = [];
  items.forEach(({ sourceId, newId, offsetBeats }, index) => {
    const source = working.get(sourceId);
    if (!source) issues.push(missingNote(sourceId, `${path}.items[${index}].sourceId`));
    if (working.has(newId)) {
      issues.push(midiEditIssue("duplicate_id", `${path}.items[${index}].newId`, `Note id "${newId}" already exists`));
    }
    // Returns only after the check of newId, so one item can report both a missing source and a
    // taken id.
    if (!source) return;
    const { pitch, durationBeats, velocity } = source;
    // A copy that would start before the clip is held at beat 0. The adapter refuses larger
    // overshoots first, so from there only slight ones arrive, such as 3.9 - 4.
    const startBeats = normalizeEngineTimingBeats(Math.max(0, source.startBeats + offsetBeats));
    copies.push({ id: newId, pitch, startBeats, durationBeats, velocity });
  });
  if (issues.length === 0) for (const copy of copies) working.set(copy.id, copy);
  return issues;
}

function missingNote(id: string, path: string): MidiEditIssue {
  return midiEditIssue("missing_note", path, `No note with id "${id}"`);
}
