/*
 * Checks the calculations behind the falling notes without rendering anything. One index is asked
 * for a series of beats in a fixed order, since its answers depend on the beat before. The key
 * columns and the note boxes are compared with numbers worked out by hand.
 */
import { expect, it } from "vitest";
import type { FallingNote } from "./collectFallingNotes.ts";
import { createActiveNotesIndex } from "./createActiveNotesIndex.ts";
import { fallingNoteBox } from "./drawFallingNotes.ts";
import { keyColumnOf, WHITE_KEY_COUNT } from "./keyColumns.ts";

const note = (id: string, startBeats: number, durationBeats: number, pitch = 60): FallingNote => ({
  id,
  pitch,
  startBeats,
  durationBeats,
  trackId: "keys",
  colorIndex: 2,
});

it("knows what sounds, whichever way the playhead got there", () => {
  const notes = [note("long", 0, 8), note("b", 1, 1), note("c", 2, 1), note("late", 6, 1)];
  const index = createActiveNotesIndex(notes);
  const idsAt = (beat: number) => index.activeAt(beat).map(({ id }) => id);
  expect(idsAt(1)).toEqual(["long", "b"]);
  expect(idsAt(2.04)).toEqual(["long", "b", "c"]);
  // The note "b" ends at 2. It still counted at 2.04, whose limit is 1.99, but is over here, where
  // the limit is 2.01.
  expect(idsAt(2.06)).toEqual(["long", "c"]);
  // A step back of 0.03 is within the tolerance, so "b" stays gone, though a rebuild would find
  // it.
  expect(idsAt(2.03)).toEqual(["long", "c"]);
  expect(idsAt(6.5)).toEqual(["long", "late"]);
  expect(idsAt(1.5)).toEqual(["long", "b"]);
  expect(idsAt(Number.NaN)).toEqual([]);
  expect(idsAt(20)).toEqual([]);
});

it("gives every pitch from C0 to C7 its key", () => {
  expect(WHITE_KEY_COUNT).toBe(50);
  expect(keyColumnOf(12)).toMatchObject({ left: 0, width: 1 });
  // One white key lies below pitch 13, so the black key starts 0.3 before the line at 1.
  expect(keyColumnOf(13)).toMatchObject({ left: 0.7, width: 0.6 });
  expect(keyColumnOf(96)).toMatchObject({ left: 49, width: 1 });
  expect([keyColumnOf(11), keyColumnOf(97)]).toEqual([undefined, undefined]);
});

it("lets a note reach the keyboard when it begins, and leave when it ends", () => {
  const at = (currentBeat: number, pitch = 12) =>
    fallingNoteBox(note("a", 8, 2, pitch), { width: 500, height: 800, currentBeat });
  // The note starts exactly 8 beats ahead, so its lower edge just touches the top and nothing is
  // seen.
  expect(at(0)).toBeNull();
  // 500 pixels over 50 white keys make columns of 10, less one pixel at each side.
  expect(at(1)).toEqual({ left: 1, top: -100, width: 8, height: 200 });
  expect(at(8)).toMatchObject({ top: 600, height: 200 });
  expect(at(9)).toMatchObject({ top: 700, height: 100 });
  expect([at(10), at(8, 11), at(8, 97)]).toEqual([null, null, null]);
});
