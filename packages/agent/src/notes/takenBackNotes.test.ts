/*
 * Checks how an edit is taken back once others have changed the notes after it, using short bar
 * patterns joined into whole texts. The first table covers the way that may put the found notes in
 * place of what others wrote, the second the way that lets a part of their own stay. Both compare
 * sorted lines, so the order of notes doesn't matter, but a missing or doubled one does.
 */
import { midiToNoteName, noteNameToMidi } from "@corvane/midi-shared";
import { expect, it } from "vitest";
import { takeBackBesideOthers, takeBackNotes } from "./takenBackNotes.ts";

const song = (...bars: readonly (readonly string[])[]) =>
  bars.flatMap((notes, bar) => notes.map((note) => `N: ${note.replace("@", `@${bar + 1}:`)}`)).join("\n");
const up = (text: string, semitones: number) =>
  text.replace(/[A-G]#?\d/g, (name) => midiToNoteName(noteNameToMidi(name)! + semitones));

const walk = ["F2 @1 → 1", "A2 @2 → 1", "C3 @3 → 1", "D3 @4 → 1"];
const roots = ["F2 @1 → 2 ~90", "F2 @3 → 2 ~90"];
/**
 * Two of these share pitch and start with `roots` but differ in length and loudness, so they must
 * not pass for the edit's own notes.
 */
const octaves = ["F2 @1 → 0.5", "F3 @1.5 → 0.5 ~80", "F2 @3 → 0.5", "F3 @3.5 → 0.5 ~80"];
const high = ["C6 @2.5 → 0.5"];
const tune = ["C6 @1 → 0.5", "E6 @2 → 0.5", "D6 @3 → 0.5"];
const before = song(walk, walk, walk);
const after = song(walk, roots, roots);

// Name, found text, texts from what the edit left up to the present, expected result. Where the
// edit went up 12 and the next step left all at 2, the found notes move by 2 - 12 = -10, while the
// added note stays as it is.
it.each<[string, string, readonly string[], string]>([
  [
    "a part as it was, where two others were written since that have some of its notes",
    before,
    [after, song(walk, octaves, octaves)],
    before,
  ],
  [
    "it in the key of all, together with a note that was added",
    before,
    [after, song(walk, [...roots, ...high], roots), up(song(walk, [...roots, ...high], roots), 2)],
    up(song(walk, [...walk, ...high], walk), 2),
  ],
  [
    "it beside an added note that stayed where all others went",
    before,
    [after, song(walk, [...roots, ...high], roots), `${up(after, 12)}\n${song([], high)}`],
    `${up(before, 12)}\n${song([], high)}`,
  ],
  [
    "it in the key of all, where a note was added in the same step",
    before,
    [up(before, 12), up(song(walk, [...walk, ...high], walk), 2)],
    `${up(before, -10)}\n${up(song([], high), 2)}`,
  ],
  [
    "it in the key of all, where half of them were written anew in the same step",
    before,
    [song(walk, roots, walk), `${up(song(walk, roots), 2)}\n${song([], [], octaves)}`],
    `${up(song(walk, walk), 2)}\n${song([], [], octaves)}`,
  ],
  [
    "it together with a tune that was written over a chord of the bar before",
    before,
    [song(["F2 @1 → 12", "C3 @1 → 12"]), song(["F2 @1 → 12", "C3 @1 → 12"], tune)],
    song(walk, [...walk, ...tune], walk),
  ],
  [
    "nothing of a bar that was put back by hand",
    before,
    [up(before, 12), `${up(song(walk), 12)}\n${song([], walk, walk)}`],
    before,
  ],
  [
    "what it had changed, but not what was written anew in another bar since",
    before,
    [before.replaceAll("→ 1", "→ 1 ~60"), song(walk, walk, octaves).replaceAll("→ 1", "→ 1 ~60")],
    song(walk, walk, octaves),
  ],
])("brings back %s", (_, found, texts, expected) => {
  const inOrder = (text: string) => text.split("\n").sort();
  expect(inOrder(takeBackNotes(found, texts, "4/4"))).toEqual(inOrder(expected));
});

const fourths = ["F2 @1 → 1", "F2 @2 → 1", "F2 @3 → 1", "F2 @4 → 1"];
/**
 * Ones go first: the other way round, a length of 2 would become 1 and then 0.5.
 */
const short = (text: string) => text.replaceAll("→ 1", "→ 0.5").replaceAll("→ 2", "→ 1");
// Name, what the edit left, what is there now, expected result; the found text is `before`
// throughout. In the last case only the deleted F2 returns, as the other three notes were deleted
// by others.
it.each<[string, string, string, string]>([
  ["all of a part that others have written in its place", after, song(walk, fourths, roots), song(walk, fourths, walk)],
  ["the length that others have given to all notes", after, short(after), short(before)],
  [
    "what it had deleted, though others have deleted the rest",
    song(walk, walk.slice(1), walk),
    song(walk, [], walk),
    song(walk, walk.slice(0, 1), walk),
  ],
])("keeps %s, where nobody is asked", (_, left, present, expected) => {
  const inOrder = (text: string) => text.split("\n").sort();
  expect(inOrder(takeBackBesideOthers(before, left, present, "4/4"))).toEqual(inOrder(expected));
});
