// A viewport is kept as a beat and a pitch, so that it shows the same music at another size, zoom or fold.

import type { PianoRollViewport } from "@corvane/api-contracts";
import { type ClipWindow, clipContentSpan, type NoteValues, visibleClipNotes } from "@corvane/page/project/read";
import { PIANO_ROLL_HIGHEST_PITCH, PIANO_ROLL_LOWEST_PITCH } from "../geometry/pitches.ts";
import { maxScrollY, pitchAtRowPosition, type RowLayout, rowPositionOfPitch } from "../geometry/rowLayout.ts";

export const DEFAULT_CENTER_PITCH = (PIANO_ROLL_LOWEST_PITCH + PIANO_ROLL_HIGHEST_PITCH) / 2;

/** What a viewport is seen through. */
export interface ViewportContext {
  /** Of the rows of notes, in pixels. */
  readonly visibleHeight: number;
  readonly displayedLengthBeats: number;
  readonly timelineLengthBeats: number;
  readonly rowLayout: RowLayout;
}

export interface RollScroll {
  /** In beats. */
  readonly scrollX: number;
  /** In pixels. */
  readonly scrollY: number;
}

export const clampScrollXBeats = (scrollX: number, total: number, shown: number): number =>
  Number.isFinite(scrollX) ? Math.min(Math.max(0, total - shown), Math.max(0, scrollX)) : 0;

export const clampScrollY = (scrollY: number, { rowLayout, visibleHeight }: ViewportContext): number =>
  Number.isFinite(scrollY) ? Math.min(maxScrollY(rowLayout, visibleHeight), Math.max(0, scrollY)) : 0;

export const visibleRowCount = ({ rowLayout, visibleHeight }: ViewportContext): number =>
  rowLayout.rowHeight > 0 ? Math.max(1, Math.max(0, visibleHeight) / rowLayout.rowHeight) : 1;

export const centerPitchAtScroll = (scrollY: number, context: ViewportContext): number =>
  pitchAtRowPosition(context.rowLayout, scrollY / context.rowLayout.rowHeight + visibleRowCount(context) / 2);

export function scrollYForCenterPitch(pitch: number, context: ViewportContext): number {
  const top = rowPositionOfPitch(context.rowLayout, pitch) - visibleRowCount(context) / 2;
  return clampScrollY(top * context.rowLayout.rowHeight, context);
}

export const viewportFromScroll = ({ scrollX, scrollY }: RollScroll, context: ViewportContext): PianoRollViewport => ({
  scrollXBeats: clampToTimeline(scrollX, context),
  centerPitch: centerPitchAtScroll(scrollY, context),
});

export const scrollFromViewport = (viewport: PianoRollViewport, context: ViewportContext): RollScroll => ({
  scrollX: clampToTimeline(viewport.scrollXBeats, context),
  scrollY: scrollYForCenterPitch(viewport.centerPitch ?? DEFAULT_CENTER_PITCH, context),
});

/** Puts the middle of the notes into the middle of the view. */
export function initialViewportForNotes(notes: readonly NoteValues[], context: ViewportContext): PianoRollViewport {
  let [start, end] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  let [lowest, highest] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const note of notes) {
    const startBeats = finiteOr(note.startBeats, 0);
    const pitch = finiteOr(note.pitch, DEFAULT_CENTER_PITCH);
    start = Math.min(start, startBeats);
    end = Math.max(end, startBeats + finiteOr(note.durationBeats, 0));
    lowest = Math.min(lowest, pitch);
    highest = Math.max(highest, pitch);
  }
  if (!Number.isFinite(start + end)) return { scrollXBeats: 0, centerPitch: DEFAULT_CENTER_PITCH };
  const middle = (start + end) / 2 - context.displayedLengthBeats / 2;
  return {
    scrollXBeats: clampToTimeline(middle, context),
    centerPitch: (Math.max(PIANO_ROLL_LOWEST_PITCH, lowest) + Math.min(PIANO_ROLL_HIGHEST_PITCH, highest)) / 2,
  };
}

/**
 * The notes that a clip's first view is to show. One half of a split clip has the notes of both, and only its own are
 * heard; where it has none, its beginning is shown in the height of the others.
 */
export function notesToOpenAt(
  notes: readonly NoteValues[],
  window: ClipWindow | null,
  displayedLengthBeats: number,
): readonly NoteValues[] {
  if (!window) return notes;
  const heard = visibleClipNotes(window, notes).notes;
  if (heard.length > 0) return heard;
  const { startBeats } = clipContentSpan(window);
  return notes.map((note) => ({ ...note, startBeats, durationBeats: displayedLengthBeats }));
}

/** Shows all of the notes, or the first ones where they don't fit: the middle of a song may be empty. */
export function openingViewport(notes: readonly NoteValues[], context: ViewportContext): PianoRollViewport {
  const first = notes.reduce((earliest, { startBeats }) => Math.min(earliest, startBeats), Number.POSITIVE_INFINITY);
  const viewport = initialViewportForNotes(notes, context);
  if (!(viewport.scrollXBeats > first)) return viewport;
  const opening = notes.filter(({ startBeats }) => startBeats < first + context.displayedLengthBeats);
  return { ...initialViewportForNotes(opening, context), scrollXBeats: Math.floor(first) };
}

/** Scrolls no further than it takes to show all of the notes. Where they don't fit, some of them do: the first, if need be. */
export function scrollToShow(scroll: RollScroll, notes: readonly NoteValues[], context: ViewportContext): RollScroll {
  const { rowLayout, visibleHeight, displayedLengthBeats } = context;
  const rows = notes.map(({ pitch }) => rowPositionOfPitch(rowLayout, pitch));
  const top = Math.floor(Math.min(...rows)) * rowLayout.rowHeight;
  const bottom = (Math.floor(Math.max(...rows)) + 1) * rowLayout.rowHeight;
  const start = Math.min(...notes.map(({ startBeats }) => startBeats));
  const end = Math.max(...notes.map(({ startBeats, durationBeats }) => startBeats + durationBeats));
  return {
    scrollX: clampToTimeline(nearestOffset(scroll.scrollX, displayedLengthBeats, start, end), context),
    scrollY: clampScrollY(nearestOffset(scroll.scrollY, visibleHeight, top, bottom), context),
  };
}

function nearestOffset(offset: number, size: number, from: number, to: number): number {
  if (to - from > size) return from < offset + size && to > offset ? offset : from;
  return Math.min(from, Math.max(to - size, offset));
}

const clampToTimeline = (scrollX: number, { timelineLengthBeats, displayedLengthBeats }: ViewportContext): number =>
  clampScrollXBeats(scrollX, timelineLengthBeats, displayedLengthBeats);

const finiteOr = (value: number, fallback: number): number => (Number.isFinite(value) ? value : fallback);
