/*
 * Checks the functions that turn notes into edits, find the place of a paste and read the
 * inspector's fields. Notes are made from one parsed note with its place and length replaced, and
 * small helpers reduce the results to numbers, so that the expectations read as beats. One rule
 * recurs in copies and pastes: a note must not land on an equal one, where it would be lost, so
 * the whole group moves on by another step.
 */
import { serializePitchNote } from "@corvane/midi-shared";
import { projectRavoScriptToNotesWithId } from "@corvane/page/project/read";
import { expect, test } from "vitest";
import { formatValueRange, parseBeatInput, parsePitchInput, parseVelocityInput } from "../inspector/noteFieldText.ts";
import {
  buildDoubleLengthOperations,
  buildDuplicateOperations,
  buildHalveLengthOperations,
  buildHumanizeOperations,
  buildLegatoOperations,
  buildQuantizeOperations,
  duplicateStep,
} from "./noteTransforms.ts";
import { placePastedNotes } from "./pasteNotes.ts";

/** Notes of one pitch: [start, length]. */
const notesAt = (...places: (readonly [number, number])[]) => {
  // The parsed note supplies the remaining fields. Ids are the indexes and begin at 0 in each
  // call, so notes of two calls that are joined share ids.
  const [note] = projectRavoScriptToNotesWithId("N: C4 @1:1 → 1", "clip");
  return places.map(([startBeats, durationBeats], index) => ({ ...note!, id: `${index}`, startBeats, durationBeats }));
};
/**
 * Gives the start if the edit has one, else the length: an edit of both would show only its start.
 */
const changed = (operations: ReturnType<typeof buildQuantizeOperations>) =>
  operations.map(({ noteId, changes }) => [Number(noteId), changes.startBeats ?? changes.durationBeats]);

test("notes are quantised and change their length", () => {
  const loose = notesAt([0.1, 1], [0.9, 1], [2.5, 1], [4, 1]);
  // 0.1 goes to 0, 0.9 to 1, and 2.5, halfway, goes up to 3. The note at 4 is in place already and
  // gets no edit.
  expect(changed(buildQuantizeOperations(loose, 1))).toEqual([
    [0, 0],
    [1, 1],
    [2, 3],
  ]);
  expect(buildQuantizeOperations(loose, 0)).toEqual([]);
  // 0.05 doubled would be 0.1, but so short a note comes out at 0.125.
  expect(changed(buildDoubleLengthOperations(notesAt([0, 0.05], [1, 1])))).toEqual([
    [0, 0.125],
    [1, 2],
  ]);
  const halved = (length: number, grid: number) =>
    changed(buildHalveLengthOperations(notesAt([0, length]), grid))[0]?.[1];
  // Halving stops at the grid: a length of 1 stays 1 on a grid of 1 and becomes 0.5 without one. A
  // note of 0.1, shorter than the grid already, isn't stretched to it.
  expect([halved(1, 1), halved(1, 0), halved(0.1, 1)]).toEqual([1, 0.5, 0.1]);
  const legato = (next: number) => {
    const notes = notesAt([0, 0.5], [next, 1]);
    return changed(buildLegatoOperations(notes.slice(0, 1), notes));
  };
  // The note reaches to 0.001 before the next one, so that they don't touch. With the next one at
  // 0.1 there is no edit.
  expect([legato(2), legato(0.1)]).toEqual([[[0, 1.999]], []]);
});

test.each([
  ["6/8", 0.5],
  ["4/4", 1 / 3],
])("copies of copies stay in time in %s, although places are rounded as they are written", (meter, grid) => {
  // Writes a note as text and reads it back, which is where its place is rounded.
  const written = (note: Parameters<typeof serializePitchNote>[0]) =>
    projectRavoScriptToNotesWithId(serializePitchNote(note, meter), "clip", meter);
  let notes = written({ pitch: 60, startBeats: grid, durationBeats: grid });
  for (let copy = 0; copy < 24; copy++) notes = written(buildDuplicateOperations(notes, grid, notes)[0]!.note);
  // The first note stands at one grid step, so the 24th copy belongs at 25: 12.5 beats for 0.5,
  // 8.333 for a third. If each copy added an error of 0.00033, as 0.333 for a third does, the last
  // would be off by 0.008.
  expect(Math.abs(notes[0]!.startBeats - 25 * grid)).toBeLessThan(0.001);
});

test("copies stand behind the notes, and a humanised note stays near", () => {
  const phrase = notesAt([0, 1], [3, 0.5]);
  // The phrase ends at 3.5, which a grid of 1 rounds up to 4 and no grid leaves as it is. Without
  // notes the step is 0.
  expect([duplicateStep(phrase, 1), duplicateStep(phrase, 0), duplicateStep([], 1)]).toEqual([4, 3.5, 0]);
  // A bar of 6/8, whose last eighth is written as 2.667.
  expect(duplicateStep(notesAt([0, 0.5], [2.5005, 0.5]), 0.5)).toBe(3);
  const duplicated = (there: typeof phrase) =>
    buildDuplicateOperations(phrase, 4, [...phrase, ...there]).map(({ note }) => note.startBeats);
  expect(duplicated([])).toEqual([4, 7]);
  // A repeated bar: in the next one, they would be lost.
  expect(duplicated(notesAt([4, 1], [7, 0.5]))).toEqual([8, 11]);
  // A velocity of 4 that may move by 8 could fall below 1, which puts the lower limit to the test.
  // The seed keeps the outcome the same in each run.
  const operations = buildHumanizeOperations(
    Array.from({ length: 50 }, () => ({ ...phrase[1]!, velocity: 4 })),
    { timingBeats: 0.0375, velocity: 8, seed: 7 },
  );
  // More edits than notes: the start and the velocity of a note can come as separate edits. The
  // defaults below let an edit pass that lacks the field in question.
  expect(operations.length).toBeGreaterThan(50);
  for (const { changes } of operations) {
    expect(Math.abs((changes.startBeats ?? 3) - 3)).toBeLessThanOrEqual(0.0375);
    expect(changes.velocity ?? 1).toBeGreaterThanOrEqual(1);
  }
});

test("a paste goes to the cursor, behind the last one, or to its place in another clip", () => {
  const notes = notesAt([17, 1], [18, 1]);
  const copied = { notes, origin: { clipId: "verse", contentStart: 16 } };
  // The copied notes begin 1 beat into their clip, at 17 with the content starting at 16, and end
  // at 19. Each case below changes only what it is about.
  const place = { grid: 1, cursorTime: null, clip: copied.origin, there: notes, last: null };
  const startsOf = (pasted: ReturnType<typeof placePastedNotes>) => pasted.notes.map(({ startBeats }) => startBeats);
  expect(startsOf(placePastedNotes(copied, { ...place, cursorTime: 5 }))).toEqual([5, 6]);
  // On themselves, they would be lost.
  const onThemselves = { ...place, cursorTime: 17 };
  // They move on by their own span of 2 beats, from 17 to 19.
  expect(startsOf(placePastedNotes(copied, onThemselves))).toEqual([19, 20]);
  // Behind them, they are neither lost in another one, nor do they cut it.
  for (const others of [notesAt([19, 1]), notesAt([20, 0.5])]) {
    // A note at 19 equals the first that would be pasted there; one at 20 is shorter than the
    // second, which it would cut. Either one sends the paste a further 2 beats on, to 21.
    const there = [...notes, ...others];
    expect(startsOf(placePastedNotes(copied, { ...onThemselves, there }))).toEqual([21, 22]);
  }
  // At the cursor they complete what is left of them.
  expect(startsOf(placePastedNotes(copied, { ...onThemselves, there: notes.slice(1) }))).toEqual([17, 18]);
  // Without a cursor, the first paste goes behind the originals, and the next one behind the place
  // that the first returned as its last.
  const first = placePastedNotes(copied, place);
  expect([startsOf(first), startsOf(placePastedNotes(copied, { ...place, last: first.last }))]).toEqual([
    [19, 20],
    [21, 22],
  ]);
  // The next bar may be the same already, and so may the other clip.
  const repeated = { ...place, there: [...notes, ...notesAt([19, 1], [20, 1])] };
  expect(startsOf(placePastedNotes(copied, repeated))).toEqual([21, 22]);
  const same = { ...place, clip: { clipId: "verse 2", contentStart: 16 } };
  expect(startsOf(placePastedNotes(copied, same))).toEqual([19, 20]);
  // Another clip keeps the distance from its content's start: 17 - 16 gives 1. The last paste into
  // the verse doesn't count here, while the chorus's own moves the next one on to 3.
  const chorus = { ...place, clip: { clipId: "chorus", contentStart: 0 } };
  const there = placePastedNotes(copied, { ...chorus, last: first.last });
  expect([startsOf(there), startsOf(placePastedNotes(copied, { ...chorus, last: there.last }))]).toEqual([
    [1, 2],
    [3, 4],
  ]);
});

test("the inspector's fields read notes and numbers, and nothing else", () => {
  // C4 is 60, so Db3 is 12 * 4 + 1 = 49, and G9 is 127, the highest pitch. C10 would be 132. Case
  // and outer spaces don't matter.
  expect(["60", "c4", " Db3", "C-1", "G9", "128", "H2", "E#4", "C10", ""].map(parsePitchInput)).toEqual([
    60,
    60,
    49,
    0,
    127,
    null,
    null,
    null,
    null,
    null,
  ]);
  expect(["0", "127", "128", "", "1.5"].map(parseVelocityInput)).toEqual([0, 127, null, null, null]);
  // A decimal comma is read like a point. Empty text gives null, although Number("") would be 0,
  // so a cleared field doesn't set anything to 0.
  expect(["0", "1.5", "1,5", "", " ", "-1", "x"].map((text) => parseBeatInput(text, 0))).toEqual([
    0,
    1.5,
    1.5,
    null,
    null,
    null,
    null,
  ]);
  // The range runs from the lowest to the highest value, whatever their order, and shrinks to one
  // number when they are equal.
  expect([formatValueRange([64, 100, 70], String), formatValueRange([64, 64], String)]).toEqual(["64–100", "64"]);
});
