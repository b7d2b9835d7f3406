import { MIDI_NOTE_MAX } from "@corvane/page/project/read";

/** The pads that are in view: four rows of four. */
export const DRUM_PAD_WINDOW_SIZE = 16;
/** A row. */
export const DRUM_PAD_SCROLL_STEP = 4;
export const HIGHEST_WINDOW_START = MIDI_NOTE_MAX + 1 - DRUM_PAD_WINDOW_SIZE;

/** The window always begins with a whole row. */
export const snapWindowStart = (start: number): number =>
  Math.min(HIGHEST_WINDOW_START, Math.max(0, Math.round(start / DRUM_PAD_SCROLL_STEP) * DRUM_PAD_SCROLL_STEP));

/** Moves the window no further than it takes to show the note. */
export function windowStartShowing(note: number, start: number): number {
  const row = note - (note % DRUM_PAD_SCROLL_STEP);
  if (note < start) return snapWindowStart(row);
  return note < start + DRUM_PAD_WINDOW_SIZE
    ? start
    : snapWindowStart(row + DRUM_PAD_SCROLL_STEP - DRUM_PAD_WINDOW_SIZE);
}

/** From the lowest note to the highest. */
export const windowNotes = (start: number): readonly number[] =>
  Array.from({ length: DRUM_PAD_WINDOW_SIZE }, (_, index) => start + index);

/** Higher notes lie further up, as the pads of an instrument do. */
export const windowRows = (start: number): readonly number[] => {
  const notes = windowNotes(start);
  return [12, 8, 4, 0].flatMap((first) => notes.slice(first, first + DRUM_PAD_SCROLL_STEP));
};

/** How far a touchpad travels for a row, once it moves. */
const ROW_TRAVEL_PX = 50;
const PAUSE_MS = 250;

/**
 * Turns the wheel into rows, upwards or downwards (1 or -1). A mouse reports a turn at once, a touchpad in dozens of
 * small ones, which would run through all the pads.
 */
export function createRowWheel() {
  let travelled = 0;
  let lastTurn = -Infinity;
  return ({ deltaY, timeStamp }: Pick<WheelEvent, "deltaY" | "timeStamp">): -1 | 0 | 1 => {
    if (deltaY === 0) return 0;
    const isFirst = timeStamp - lastTurn > PAUSE_MS;
    lastTurn = timeStamp;
    travelled = isFirst ? 0 : travelled + deltaY;
    if (!isFirst && Math.abs(travelled) < ROW_TRAVEL_PX) return 0;
    travelled = 0;
    return deltaY < 0 ? 1 : -1;
  };
}
