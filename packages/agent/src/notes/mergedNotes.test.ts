import { midiToNoteName, normalizeRavoScript, noteNameToMidi } from "@corvane/midi-shared";
import { expect, it } from "vitest";
import { mergeNotes } from "./mergedNotes.ts";
import { takeBackBesideOthers } from "./takenBackNotes.ts";

/**
 * Whatever a note carries lands before this arrow, so a line with another length or a loudness has
 * to be written out in full or patched afterwards. No notes at all give the empty text of an empty
 * clip.
 */
const text = (...notes: string[]) => notes.map((note) => `N: ${note} → 1`).join("\n");
const [c, d, e] = ["C4 @1:1", "D4 @1:2", "E4 @1:3"] as const;
/**
 * Bars 2 to 64, clear of the notes in bar 1. Beside so many lines the two notes of a base can't
 * vouch for a common shift: in findCommonShift 2 ** 2 is less than 65, so findVersions has to know
 * them by their own places.
 */
const melody = Array.from({ length: 63 }, (_, bar) => `G4 @${bar + 2}:1`);

// The columns are mine, theirs and merged, over a base of c and d. Where both moved C4, mine went
// four beats later and theirs eight; neither is a change that several notes share, so the result
// is my 2:1 and not the sum of twelve beats.
it.each<[string, string[], string[], string[]]>([
  [
    "a note that I moved, beside a melody of somebody else",
    ["C4 @1:4", d],
    [c, d, ...melody],
    ["C4 @1:4", d, ...melody],
  ],
  ["what each of us added", [c, d, "A4 @1:4"], [c, d, ...melody], [c, d, ...melody, "A4 @1:4"]],
  ["what each of us deleted", [d], [c], []],
  ["a note that we both moved", ["C4 @2:1", d], ["C4 @3:1", d], ["C4 @2:1", d]],
  [
    "my place for a note that we both moved, and the melody beside it",
    ["C4 @2:3", d],
    ["C4 @1:4", ...melody, d],
    ["C4 @2:3", ...melody, d],
  ],
  ["a note that I deleted and somebody else moved", [d], ["C4 @3:1", d], [d]],
  [
    "the new text of somebody else, where I changed one note of the old",
    ["C4 @2:1", d],
    melody,
    [...melody, "C4 @2:1"],
  ],
  [
    "a new note of somebody else, where another went that I changed",
    ["C5 @1:1", d],
    ["F4 @2:1", d],
    ["F4 @2:1", d, "C5 @1:1"],
  ],
  ["the same change, made twice", [c, e], [c, e], [c, e]],
])("keeps %s", (_, mine, theirs, merged) => {
  expect(mergeNotes(text(c, d), text(...mine), text(...theirs), "4/4")).toBe(text(...merged));
});

it("takes a note for one that I have put back to its pitch, and somebody else to its pitch and place", () => {
  const [mine, theirs] = [text("C4 @1:1.05", "E4 @1:2.05"), text("C4 @1:1", "E4 @1:2")];
  // Both have lowered the notes by two semitones, and that may count once only: added up, D4 would
  // end on A#3 instead of C4. The 0.05 beats were taken away by theirs alone, so that holds too.
  expect(mergeNotes(text("D4 @1:1.05", "F#4 @1:2.05"), mine, theirs, "4/4")).toBe(theirs);
});

it("keeps what each of us has changed of the same notes, however they are spelled", () => {
  const base = "N: F4 @1:4 → 1 ~80\nN: Bb4 @2:3 → 2";
  // The first changes pitch alone, the second place, length and loudness. A#4 and Bb4 read as one
  // pitch, so the new spelling is no change that could compete with B4, and the order of the two
  // texts makes no difference below.
  const [higher, shorter] = ["N: F#4 @1:4 → 1 ~80\nN: B4 @2:3 → 2", "N: F4 @1:3.5 → 0.5 ~80\nN: A#4 @2:2 → 1 ~90"];
  const both = "N: F#4 @1:3.5 → 0.5 ~80\nN: B4 @2:2 → 1 ~90";
  expect(mergeNotes(base, higher, shorter, "4/4")).toBe(both);
  expect(mergeNotes(base, shorter, higher, "4/4")).toBe(both);
});

it("knows the notes of two hands again when an edit has put them in order of time", () => {
  const [right, left] = [
    ["E4 @1:2", "G4 @1:3"],
    ["C4 @1:1", "C3 @1:4"],
  ];
  const moved = text("E4 @1:3", "G4 @1:4", "C4 @1:2", "C3 @2:1");
  const lower = text("G#3 @1:2", "C4 @1:3", "D#4 @1:4", "G#2 @2:1");
  const merged = mergeNotes(moved, text(...right, ...left), lower, "4/4").split("\n");
  expect(merged.sort()).toEqual(text("C4 @1:2", "D#4 @1:3", "G#3 @1:1", "G#2 @1:4").split("\n").sort());
});

it("knows notes again that were both moved and transposed", () => {
  // The starts differ from the quantized ones by 0.02 beats, once early and once late. Both round
  // to no step of LOOSE_BEATS, so the two notes still agree on one shift of two semitones.
  const [base, mine] = ["~80", "~90"].map((loud) => `N: C4 @1:1.02 → 1 ${loud}\nN: E4 @1:1.98 → 1 ${loud}`);
  expect(mergeNotes(base!, mine!, "N: D4 @1:1 → 1 ~80\nN: F#4 @1:2 → 1 ~80", "4/4")).toBe(
    "N: D4 @1:1 → 1 ~90\nN: F#4 @1:2 → 1 ~90",
  );
});

const bass = ["E2 @1:1", "G2 @1:2", "E2 @1:3", "B2 @1:4"];
/**
 * Four semitones up, the second chord is E4, A4 and C#5, so its F4 lands where its A4 was. A
 * pairing by equal places would keep that A4 and tear the chord apart; as it is one of three,
 * findVersions waits for the shift that fits the whole chord.
 */
const asChords = ["C4 @1:1", "E4 @1:1", "G4 @1:1", "C4 @2:1", "F4 @2:1", "A4 @2:1"];
const changed = (notes: readonly string[], semitones: number, beats = 0) =>
  notes.map((note) => {
    const [name = "", place = ""] = note.split(" @");
    const [bar, beat] = place.split(":").map(Number);
    return `${midiToNoteName(noteNameToMidi(name)! + semitones)} @${bar}:${beat! + beats}`;
  });

it.each<[string, string, string, string, string]>([
  [
    "loudness of notes of the usual one, where the other has moved some of them",
    text(...bass),
    text(...bass).replaceAll("→ 1", "→ 1 ~80"),
    text("E2 @1:1", ...changed(bass.slice(1), 0, 0.5)),
    text("E2 @1:1", ...changed(bass.slice(1), 0, 0.5)).replaceAll("→ 1", "→ 1 ~80"),
  ],
  [
    "octave of some notes, where the other has transposed them all",
    text(...bass),
    text(...bass.slice(0, 2), ...changed(bass.slice(2), 12)),
    text(...changed(bass, -2)),
    text(...changed(bass.slice(0, 2), -2), ...changed(bass.slice(2), 10)),
  ],
  [
    "place of quantized notes, where the other has moved one of them",
    text("E2 @1:1.04", "G2 @1:2.03"),
    text("E2 @1:1", "G2 @1:2"),
    text("E2 @1:1.04", "G2 @1:4.03"),
    text("E2 @1:1", "G2 @1:4"),
  ],
  [
    "length of chords, where the other has transposed one of them onto notes that it had",
    text(...asChords),
    text(...asChords).replaceAll("→ 1", "→ 2"),
    text(...asChords.slice(0, 3), ...changed(asChords.slice(3), 4)),
    text(...asChords.slice(0, 3), ...changed(asChords.slice(3), 4)).replaceAll("→ 1", "→ 2"),
  ],
  [
    "notes that are new where they were written, while the other has brought all into another key and onto another beat",
    text(...bass.slice(0, 3)),
    text(...bass),
    text(...changed(bass.slice(0, 3), 2, 1)),
    text(...changed(bass.slice(0, 3), 2, 1), "B2 @1:4"),
  ],
])("keeps the %s", (_, base, mine, theirs, both) => {
  const notes = (merged: string) => merged.split("\n").sort();
  expect(notes(mergeNotes(base, mine, theirs, "4/4"))).toEqual(notes(both));
  // Swapping the two texts changes the order of lines but mustn't change the notes, hence the
  // sorting.
  expect(notes(mergeNotes(base, theirs, mine, "4/4"))).toEqual(notes(both));
});

it("leaves a new part where it was written while somebody else moved the few notes that were there", () => {
  const [mine, theirs] = [text(...changed([c, d], 12)), text(c, d, ...melody)];
  // Mine has gone up an octave as a whole, yet the melody stays on G4: without takesBack, new
  // lines of the others don't follow my usual change.
  expect(mergeNotes(text(c, d), mine, theirs, "4/4")).toBe(text(...changed([c, d], 12), ...melody));
});

it("leaves notes where they are that were added since what is taken back", () => {
  const [found, moved] = [text("C3 @1:1", "G3 @1:2"), text("C3 @1:2", "G3 @1:3")];
  const added = text("G4 @3:1");
  const both = `${found}\n${added}`;
  // For an undo, the base is the text that my change had left, mine the present one, and theirs
  // the one to return to. The old notes go back by a beat, while G4 stays on 3:1.
  expect(mergeNotes(moved, `${moved}\n${added}`, found, "4/4", { takesBack: "theirs" })).toBe(both);
  expect(takeBackBesideOthers(found, moved, `${moved}\n${added}`, "4/4")).toBe(both);
});

const two = [...bass, ...changed(bass, 0, 4)];
const bars = ["A1 @1:1", "A1 @1:2", "G1 @2:1", "G1 @2:2", "D2 @1:3.5", "C2 @2:3.5"];
const anew = ["E2 @1:1", "C3 @1:2", "A2 @1:3", "F2 @1:4"];
/**
 * Half a beat behind the notes of `anew`, which is more than LOOSE_BEATS, and on none of their
 * pitches, so nothing here passes for a version of them.
 */
const other = ["G3 @1:1.5", "A3 @1:2.5", "B3 @1:3.5", "D4 @1:4.5"];
/**
 * With 126 notes this exceeds SAMPLE_NOTES, so a sample has to tell where the part went.
 */
const doubled = melody.flatMap((note) => [...changed([note], 12), note]);
const run = ["D3 @1:3", "A2 @1:3.5", "D3 @1:4", "C3 @2:3", "G2 @2:3.5", "C3 @2:4"].map((note) => `N: ${note} → 0.5`);
// The columns are the text that my change left, the one it found, the present one and the expected
// one. In the first case six of seven notes went up by two semitones and the last by three, so the
// deleted E2 returns as F#2.
it.each<[string, string, string, string, string]>([
  [
    "what was deleted, in the key to which all have gone, though one of them was changed by itself",
    text(...two.slice(1)),
    text(...two),
    text(...changed(two.slice(1, 7), 2), "D3 @1:8"),
    text(...changed(two.slice(0, 7), 2), "D3 @1:8"),
  ],
  [
    "a deleted bar, in the key to which all have gone, though some went to another octave as well",
    text(...two.slice(2)),
    text(...two),
    text(...changed(two.slice(2, 4), 2), ...changed(two.slice(4), 14)),
    text(...changed(two.slice(0, 4), 2), ...changed(two.slice(4), 14)),
  ],
  [
    "a full part, in the key to which the few notes of its easier version have gone",
    text(bass[0]!, bass[2]!),
    text(...bass),
    text(...changed([bass[0]!, bass[2]!], -2)),
    text(...changed(bass, -2)),
  ],
  [
    "the beat of a note that was changed before all were transposed",
    text(...changed(bass, 0, 4)),
    text(...bass),
    text(...changed(bass.slice(0, 3), 2, 4), "C#3 @1:8.25"),
    text(...changed(bass.slice(0, 3), 2), "C#3 @1:4.25"),
  ],
  [
    "the octave of what was there, and not of a run that took the place of some notes",
    text(...changed(bars, 12)),
    text(...bars),
    [text(...changed(bars.slice(0, 4), 12)), ...run].join("\n"),
    [text(...bars.slice(0, 4)), ...run].join("\n"),
  ],
  [
    "a bar that was written anew, though some of its new notes were deleted since",
    text(...anew),
    text(...bass),
    text(...anew.slice(2)),
    text(...bass),
  ],
  [
    "nothing that was there before a part, where another one has taken its place since",
    text(...anew),
    text(...bass),
    text(...other),
    text(...other),
  ],
  [
    "nothing that was there before a bar, where another one has taken its place since",
    text(...anew, ...melody),
    text(...bass, ...melody),
    text(...other, ...melody),
    text(...other, ...melody),
  ],
  [
    "a part that was written anew and then deleted, where another one was written behind it since",
    text(...anew),
    text(...bass),
    text(...melody.slice(0, 4)),
    text(...bass, ...melody.slice(0, 4)),
  ],
  [
    "a deleted note, in the key to which only its bar has gone",
    text(...melody, ...bass.slice(1)),
    text(...melody, ...bass),
    text(...melody, ...changed(bass.slice(1), 5)),
    text(...melody, ...changed(bass, 5)),
  ],
  [
    "a bar as it was, though the part that was written for it had some of its notes by chance, and was transposed since",
    [text(...melody), "N: D2 @1:1 → 2", "N: E2 @1:3 → 1 ~84", "N: B2 @1:4 → 1 ~80"].join("\n"),
    text(...melody, ...bass),
    [text(...melody), "N: G2 @1:1 → 2", "N: A2 @1:3 → 1 ~84", "N: E3 @1:4 → 1 ~80"].join("\n"),
    text(...melody, ...bass),
  ],
  [
    "a full part, where the only note that was left of it has become another one",
    text("E2 @1:1"),
    text(...bass),
    text("A4 @1:2.5"),
    text(...bass, "A4 @1:2.5"),
  ],
  [
    "all of a long part that was doubled, though one of the added notes was deleted since",
    text(...doubled, "C3 @1:1"),
    text(...melody),
    text(...doubled.slice(1), "C3 @1:1"),
    text(...melody),
  ],
  [
    "the octave of some notes, where all have gone back by one since",
    text(...bass.slice(0, 2), ...changed(bass.slice(2), -12)),
    text(...bass),
    text(...changed(bass.slice(0, 2), 12), ...bass.slice(2)),
    text(...changed(bass, 12)),
  ],
])("brings back %s", (_, left, found, present, reached) => {
  const notes = (merged: string) => merged.split("\n").sort();
  // Some expected places lie past the bar's fourth beat, such as 1:8, and need the normal spelling
  // before they can be compared.
  const normalized = normalizeRavoScript(reached, "4/4");
  expect(notes(takeBackBesideOthers(found, left, present, "4/4"))).toEqual(notes(normalized));
});

it("keeps a bar that somebody else has written anew, where I have deleted the old one", () => {
  // On the beats of the old bar, but different in both pitch and length. Such pairs are guesses,
  // and a guess mustn't let my deletion remove a note of somebody else.
  const anew = "N: F3 @2:1 → 0.5\nN: D#3 @2:2 → 0.5\nN: G3 @2:3 → 2";
  const old = text("C4 @2:1", "E4 @2:2", "D4 @2:3");
  expect(mergeNotes(`${text(c, d)}\n${old}`, text(c, d), `${text(c, d)}\n${anew}`, "4/4")).toBe(
    `${text(c, d)}\n${anew}`,
  );
});

it("brings back no note that somebody has deleted, where I take back what I changed of it", () => {
  const [louder, found] = [text(c, d).replaceAll("→ 1", "→ 1 ~110"), text(c, d)];
  const present = louder.split("\n")[1]!;
  expect(takeBackBesideOthers(found, louder, present, "4/4")).toBe(text(d));
});

it("keeps both first notes of an empty clip", () => {
  const [mine, theirs] = [text("E4 @1:2"), text("D4 @1:1")];
  expect(mergeNotes("", mine, theirs, "4/4")).toBe(`${theirs}\n${mine}`);
});

it("lets no two notes of one pitch sound over each other", () => {
  // The long note is cut where the other begins, from four beats to two.
  expect(mergeNotes("", "N: C4 @1:1 → 4", "N: C4 @1:3 → 1", "4/4")).toBe("N: C4 @1:3 → 1\nN: C4 @1:1 → 2");
});

it("keeps a short note that I changed, where somebody else added one right behind it", () => {
  const [loud, added] = ["N: F#2 @1:1 → 0.25 ~120", "N: F#2 @1:1.125 → 0.125"];
  const theirs = `N: F#2 @1:1 → 0.125\n${added}`;
  // The added note starts within LOOSE_BEATS of the changed one too, so the nearer must win the
  // pairing. Shortened to 0.125, the first ends just where the second begins.
  expect(mergeNotes("N: F#2 @1:1 → 0.25", loud, theirs, "4/4")).toBe(`N: F#2 @1:1 → 0.125 ~120\n${added}`);
});

it("brings back no note that a text has left out", () => {
  const left = "N: C4 @1:1 → 1\nN: C4 @1:1.1 → 1";
  expect(mergeNotes("", `${left}\nN: E4 @1:3 → 1`, "N: D4 @1:2 → 1", "4/4")).not.toContain("C4 @1:1 ");
});

it("leaves the notes of a new passage as I wrote them, where somebody else changed one of the old, or takes that back", () => {
  const old = ["D5 @1:1", "B4 @1:2", "E4 @2:3", "D4 @3:1", "D4 @3:2", "G4 @3:4", "F4 @4:2", "D5 @4:4"];
  const mine = text("A4 @1:1", "D4 @1:2", "C4 @2:1", "C5 @2:2", "D5 @2:3", "F4 @3:1", "D5 @4:1", "D4 @4:2");
  const merged = mergeNotes(text(...old), mine, text(...old.with(4, "G4 @3:2")), "4/4");
  expect(merged.split("\n").sort()).toEqual(mine.split("\n").sort());

  const few = ["E5 @1:1", "E4 @1:4", "B4 @2:3", "E5 @2:4", "E5 @3:4", "D5 @4:1", "E5 @4:3"];
  const part = text("E5 @1:3", "A4 @2:1", "C5 @2:2", "C5 @3:2");
  const left = mergeNotes(text(...few.with(1, "A4 @1:4")), part, text(...few), "4/4", { takesBack: "theirs" });
  expect(left.split("\n").sort()).toEqual(part.split("\n").sort());

  const line = ["B3 @1:1", "B3 @1:3", "B3 @2:1", "B3 @2:3"];
  const bass = text("F#4 @1:2", "F#4 @1:4");
  expect(mergeNotes(text(...line), bass, text(...line.with(1, "C#4 @1:3")), "4/4")).toBe(bass);
});

// In the bass line four notes move by half a beat and the other two stay exactly, so these pairs
// count as moved, not new. The loose takes are off by more than LOOSE_BEATS and are known by their
// pitches.
it.each([
  [
    "moved most of a bass line",
    ["C2 @1:1", "C2 @1:2.5", "C2 @2:1", "C2 @2:2", "C2 @2:3", "C2 @2:4"],
    ["C2 @1:1", "C2 @1:2.5", "C2 @2:1.5", "C2 @2:2.5", "C2 @2:3.5", "C2 @2:4.5"],
  ],
  [
    "quantized a loosely played take",
    ["E4 @1:1.2", "G4 @1:1.85", "B4 @1:3.2", "C5 @1:3.8"],
    ["E4 @1:1", "G4 @1:2", "B4 @1:3", "C5 @1:4"],
  ],
  [
    "quantized a take and deleted a wrong note of it",
    ["E4 @1:1.2", "G4 @1:1.85", "F4 @1:2.5", "B4 @1:3.2", "C5 @1:3.8"],
    ["E4 @1:1", "G4 @1:2", "B4 @1:3", "C5 @1:4"],
  ],
])("keeps what somebody else did to a note where I have %s, and takes it back again", (_, old, mine) => {
  // Only the last note gets louder. `text` adds a second length behind its loudness, which the
  // replacement cuts off again.
  const louder = (notes: string[]) => text(...notes.with(-1, `${notes.at(-1)} → 1 ~120`)).replace("~120 → 1", "~120");
  expect(mergeNotes(text(...old), text(...mine), louder(old), "4/4")).toBe(louder(mine));
  // The loudness goes back, while my places for the notes remain.
  expect(mergeNotes(louder(old), louder(mine), text(...old), "4/4", { takesBack: "theirs" })).toBe(text(...mine));
});
