import type { NoteValues } from "../projectedNote.ts";
import { type BeatSpan, type ClipWindow, clipContentSpan, clipToTimelineBeat } from "./clipWindow.ts";

/** However little of a note the window leaves, it is heard. */
export const MIN_PERFORMED_NOTE_BEATS = 1 / 64;
/**
 * Places are written with three decimals of a felt beat, which is up to one and a half beats long. What comes over an edge
 * by that alone would be a hit too many: in 6/8, the last eighth of a bar reaches into the next one.
 */
const ROUNDING_BEATS = 0.0008;
/**
 * Whoever plays strikes and leaves keys a little early or late. Where a clip is cut at a bar, a note that has less than this on
 * one side, and more on the other, belongs to the other one: it would be struck twice if both played it.
 */
const HAIR_BEATS = 1 / 8;
/** A clip grows for its notes: one that rings on so far behind its end was cut off there. */
const RINGING_BEATS = 1 / 2;

interface SourceNoteView<Note> {
  readonly policy: "source";
  readonly window: ClipWindow;
  readonly span: BeatSpan;
  readonly notes: readonly Note[];
}

export interface VisibleNoteView<Note> {
  readonly policy: "visible";
  readonly window: ClipWindow;
  readonly span: BeatSpan;
  readonly pitchRange: { readonly min: number; readonly max: number } | null;
  readonly notes: readonly Note[];
}

export interface PerformedNoteView<Note> {
  readonly policy: "performed";
  readonly window: ClipWindow;
  readonly notes: readonly Note[];
}

/** A clip's notes as they are written, drawn or played. */
export type NoteView<Note> = SourceNoteView<Note> | VisibleNoteView<Note> | PerformedNoteView<Note>;

export const sourceClipNotes = <Note extends NoteValues>(
  window: ClipWindow,
  notes: readonly Note[],
): SourceNoteView<Note> => ({ policy: "source", window, span: clipContentSpan(window), notes: [...notes] });

export function visibleClipNotes<Note extends NoteValues>(
  window: ClipWindow,
  notes: readonly Note[],
): VisibleNoteView<Note> {
  const span = clipContentSpan(window);
  const visible = cutNotes(notes, span, 0);
  return { policy: "visible", window, span, pitchRange: pitchRangeOf(visible), notes: visible };
}

export const performedClipNotes = <Note extends NoteValues>(
  window: ClipWindow,
  notes: readonly Note[],
): PerformedNoteView<Note> => {
  const span = clipContentSpan(window);
  return { policy: "performed", window, notes: cutNotes(withoutHairs(notes, span), span, MIN_PERFORMED_NOTE_BEATS) };
};

export const toTimelineNotes = <Note extends NoteValues>({ window, notes }: NoteView<Note>): readonly Note[] =>
  placeNotes(window, notes);

/** Counted from the clip's left edge. */
export const toClipLocalNotes = <Note extends NoteValues>({ window, notes }: NoteView<Note>): readonly Note[] =>
  placeNotes({ ...window, startBeat: 0 }, notes);

const placeNotes = <Note extends NoteValues>(window: ClipWindow, notes: readonly Note[]): readonly Note[] =>
  notes.map((note) => ({ ...note, startBeats: clipToTimelineBeat(window, note.startBeats) }));

function withoutHairs<Note extends NoteValues>(notes: readonly Note[], span: BeatSpan): readonly Note[] {
  // Where nothing comes after the clip's end, and nothing rings on, it wasn't cut there: its last short note is its own.
  const goesOn = notes.some(
    ({ startBeats, durationBeats }) =>
      startBeats >= span.endBeats - ROUNDING_BEATS || startBeats + durationBeats >= span.endBeats + RINGING_BEATS,
  );
  return notes.filter(({ startBeats, durationBeats }) => {
    // Asked in the same way for both parts: a note whose middle lies on the cut would be heard in neither of them.
    const isMostlyBehind = (edge: number) => startBeats + durationBeats / 2 > edge + ROUNDING_BEATS;
    const isEarly = goesOn && span.endBeats - startBeats < HAIR_BEATS && isMostlyBehind(span.endBeats);
    const isCut = startBeats < span.startBeats - ROUNDING_BEATS;
    const after = startBeats + durationBeats - span.startBeats;
    return !isEarly && !(isCut && after < HAIR_BEATS && !isMostlyBehind(span.startBeats));
  });
}

function cutNotes<Note extends NoteValues>(
  notes: readonly Note[],
  { startBeats: from, endBeats: to }: BeatSpan,
  shortest: number,
): readonly Note[] {
  if (to <= from) return [];
  return notes.flatMap((note) => {
    const end = note.startBeats + note.durationBeats;
    if (end <= from || note.startBeats >= to - ROUNDING_BEATS) return [];
    if (note.startBeats < from - ROUNDING_BEATS && end <= from + ROUNDING_BEATS) return [];
    if (note.startBeats >= from && end <= to && note.durationBeats >= shortest) return [note];
    const startBeats = Math.max(note.startBeats, from);
    return [{ ...note, startBeats, durationBeats: Math.max(Math.min(end, to) - startBeats, shortest) }];
  });
}

function pitchRangeOf(notes: readonly NoteValues[]): VisibleNoteView<unknown>["pitchRange"] {
  if (notes.length === 0) return null;
  let [min, max] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const { pitch } of notes) {
    min = Math.min(min, pitch);
    max = Math.max(max, pitch);
  }
  return { min, max };
}
