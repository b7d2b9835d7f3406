import { TEXT_ROUNDING_BEATS } from "./decimalText.ts";
import type { RavoScriptNote } from "./parser.ts";
import { normalizeEngineTimingBeats } from "./timingGrid.ts";

/** The shortest piece that stays of a note when a later one of the same pitch cuts it. */
export const RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS = 0.25;

/**
 * Of a note that an edit lets reach into the next one of its pitch, this much is enough to keep. By the text's own limit,
 * half of a hi-hat's notes would be gone when they are humanized, or a roll's when they are made longer.
 */
export const SHORTEST_EDITED_PIECE_BEATS = 1 / 32;

interface Span {
  readonly startBeats: number;
  readonly durationBeats: number;
}

/**
 * Of two notes that overlap on one pitch the later one stays as it is; the earlier one is cut where that one starts, or
 * dropped when too little of it would remain. Gives copies, in order of start.
 */
export function resolveRavoScriptNoteOverlaps<Note extends RavoScriptNote>(notes: readonly Note[]): Note[] {
  const changes = changesByOverlaps(notes);
  return notes
    .map((note, index) => ({ ...note, durationBeats: changes.get(index) ?? note.durationBeats }))
    .filter((_, index) => changes.get(index) !== null)
    .sort(compareStarts);
}

/** The notes that don't stay as they are, by their index: how long each then lasts, or null for one that is dropped. */
export function changesByOverlaps(
  notes: readonly RavoScriptNote[],
  shortestPiece?: number,
): Map<number, number | null> {
  // The few numbers that count, side by side: the notes of a long clip lie far apart in memory.
  const spans = notes
    .map(({ pitch, startBeats, durationBeats }, index) => ({ index, pitch, startBeats, durationBeats }))
    .sort(compareStarts);
  const changes = new Map<number, number | null>();
  const nextStart = new Map<number, number>();
  for (const span of spans.reverse()) {
    if (span.pitch === undefined) continue;
    const next = nextStart.get(span.pitch);
    const duration = next === undefined ? span.durationBeats : durationBefore(next, span, shortestPiece);
    if (duration !== span.durationBeats) changes.set(span.index, duration);
    nextStart.set(span.pitch, span.startBeats);
  }
  return changes;
}

/** How long a note lasts when one of the same pitch starts at `nextStart`; null when nothing worth keeping is left. */
export function durationBefore(
  nextStart: number,
  { startBeats, durationBeats }: Span,
  shortestPiece = RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS,
): number | null {
  const end = normalizeEngineTimingBeats(startBeats + durationBeats);
  const overlap = normalizeEngineTimingBeats(end - normalizeEngineTimingBeats(nextStart));
  if (!(overlap > 0)) return durationBeats;
  const piece = normalizeEngineTimingBeats(nextStart - startBeats);
  // Notes that touched before they were written down may overlap by the rounding: those are never dropped.
  const touched = piece > 0 && overlap <= TEXT_ROUNDING_BEATS;
  return touched || piece >= shortestPiece ? piece : null;
}

/** A note without length must not drop a real one that starts with it, so it goes before that one. */
function compareStarts(one: Span, other: Span): number {
  return one.startBeats - other.startBeats || Number(isLengthless(other)) - Number(isLengthless(one));
}

function isLengthless({ durationBeats }: Span): boolean {
  return normalizeEngineTimingBeats(durationBeats) === 0;
}
