import type { RavoScriptNote } from "./parser.ts";
import { normalizeEngineTimingBeats } from "./timingGrid.ts";

/** The shortest piece that stays of a note when a later one of the same pitch cuts it. */
export const RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS = 0.25;

// Two places and a length, each written with three decimals of a felt beat or a beat, can be off by this much together.
const WRITTEN_ROUNDING_BEATS = 0.002;

interface Span {
  readonly startBeats: number;
  readonly durationBeats: number;
}

/**
 * Resolves overlaps of one pitch: the later note stays as it is, the earlier one is cut where that one starts, or
 * dropped when too little of it would remain. Gives copies in order of start.
 */
export function resolveRavoScriptNoteOverlaps<Note extends RavoScriptNote>(notes: readonly Note[]): Note[] {
  const sorted = notes.toSorted((one, other) => one.startBeats - other.startBeats || lengthlessFirst(one, other));
  const nextOfPitch = new Map<number, Note>();
  const survivors: Note[] = [];
  for (let index = sorted.length - 1; index >= 0; index -= 1) {
    const note = sorted[index]!;
    const next = note.pitch === undefined ? undefined : nextOfPitch.get(note.pitch);
    const durationBeats = next ? durationBefore(next.startBeats, note) : note.durationBeats;
    if (durationBeats !== null) survivors.push({ ...note, durationBeats });
    if (note.pitch !== undefined) nextOfPitch.set(note.pitch, note);
  }
  return survivors.reverse();
}

/** How long a note lasts when one of the same pitch starts at `nextStart`; null when nothing worth keeping is left. */
export function durationBefore(nextStart: number, { startBeats, durationBeats }: Span): number | null {
  const end = normalizeEngineTimingBeats(startBeats + durationBeats);
  const overlap = normalizeEngineTimingBeats(end - normalizeEngineTimingBeats(nextStart));
  if (!(overlap > 0)) return durationBeats;
  const piece = normalizeEngineTimingBeats(nextStart - startBeats);
  // Notes that touched before they were written down may overlap by the rounding: those are never dropped.
  const touched = piece > 0 && overlap <= WRITTEN_ROUNDING_BEATS;
  return touched || piece >= RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS ? piece : null;
}

/** A note without length must not drop a real one that starts with it, so it goes before that one. */
function lengthlessFirst(one: Span, other: Span): number {
  return Number(isLengthless(other)) - Number(isLengthless(one));
}

function isLengthless({ durationBeats }: Span): boolean {
  return normalizeEngineTimingBeats(durationBeats) === 0;
}
