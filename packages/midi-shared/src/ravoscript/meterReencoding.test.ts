/*
 * Checks that notes and chords keep their place in beats when their text is rewritten for another
 * meter. Fixed tables pin the exact text, including what is left alone and how the old 6/8
 * encoding is recognised. Property tests then send generated notes through chains of meters,
 * looking at drift in beats and at whether the first text comes back.
 */
import * as fc from "fast-check";
import { expect, test } from "vitest";
import {
  reencodeLegacySixEightRavoscript,
  reencodeRavoscriptForTimeSignature,
  usesLegacySixEightEncoding,
} from "./meterReencoding.ts";
import { parseRavoScript } from "./normalize.ts";
import { serializePitchNote } from "./serializer.ts";

test("writes every element at its place in the new meter", () => {
  const cases: [text: string, from: string, to: string, result: string][] = [
    ["N: C4 @2:1 → 1", "4/4", "6/8", "N: C4 @2:1.667 → 1"],
    ["N: C4 @2:1 → 1.5", "6/8", "4/4", "N: C4 @1:4 → 1.5"],
    ["N: C4 @1:1.333 → 0.5", "6/8", "4/4", "N: C4 @1:1.5 → 0.5"],
    ["  N: Db4 @1:1 -> 1 ~100 loud", "3/4", "6/8", "N: Db4 @1:1 → 1"],
    ["C: Am @1:1 → 1", "4/4", "6/8", "C: Am @1:1 → 1 [block]"],
    [
      " // verse\r\n\r\n N: Cb4 @2:1 → 1\r\nN: rest @2:1 → 1",
      "4/4",
      "3/4",
      " // verse\n\n N: Cb4 @2:1 → 1\nN: rest @2:2 → 1",
    ],
    ["  N: C4 @2:1 -> 1\r\n", "4/4", "4/8", "  N: C4 @2:1 -> 1\r\n"],
    ["", "4/4", "3/4", ""],
  ];
  for (const [text, from, to, result] of cases) expect(reencodeRavoscriptForTimeSignature(text, from, to)).toBe(result);
});

test("loses neither a chord's direction nor a note before the clip's start", () => {
  // The colon has no rate behind it, yet it must survive, because the arrow is only read in front
  // of one.
  const chord = "C: Am @1:1 → 1 [strum↑:]";
  expect(reencodeRavoscriptForTimeSignature(chord, "4/4", "3/4")).toBe(chord);
  const early = reencodeRavoscriptForTimeSignature("N: C4 @0:1 → 1\nN: C4 @0:4 → 1", "4/4", "3/4");
  // Bar 0 of 4/4 begins 4 beats before the clip, so its beats 1 and 4 are -4 and -1.
  expect(parseRavoScript(early, "3/4").notes.map((note) => note.startBeats)).toEqual([-4, -1]);
});

test("tells the old 6/8 encoding from today's", () => {
  const cases: [text: string, isLegacy: boolean, reencoded: string][] = [
    ["N: C4 @1:4 → 1", true, "N: C4 @2:1 → 1"],
    ["N: C4 @1.4.1 → 1", true, "N: C4 @2:1 → 1"],
    ["N: C4 @1:2 → 1", false, "N: C4 @1:1.667 → 1"],
    ["N: C4 @1:2.5 → 1", false, "N: C4 @1:2 → 1"],
    ["C: Am @2:6 → 1", true, "C: Am @4:2.333 → 1 [block]"],
    ["N: C4 @1:2.9997 → 1", false, "N: C4 @1:2.333 → 1"],
    ["// @1:4\n\n", false, "// @1:4\n\n"],
  ];
  for (const [text, isLegacy, reencoded] of cases) {
    expect(usesLegacySixEightEncoding(text), text).toBe(isLegacy);
    // The conversion doesn't ask whether the text is old; it reads any text as such, so the cases
    // marked false change as well.
    expect(reencodeLegacySixEightRavoscript(text)).toBe(reencoded);
  }
});

/**
 * An eighth note's number and a small shift in beats, like playing that is slightly off. Shifts
 * just below a bar line are the hard ones, as the beat there is close to 3.
 */
const start = fc.tuple(fc.nat(200), fc.double({ min: -0.02, max: 0.02, noNaN: true }));
const starts = fc.array(start.map(([eighth, offset]) => Math.max(0, eighth / 2 + offset)));

test("notes played into a 6/8 clip never look like the old encoding", async () => {
  await fc.assert(
    fc.property(starts, (played) => {
      const lines = played.map((startBeats) => serializePitchNote({ pitch: 60, startBeats, durationBeats: 1 }, "6/8"));
      expect(usesLegacySixEightEncoding(lines.join("\n"))).toBe(false);
    }),
    { numRuns: 2000 },
  );
});

test("notes stay where they are however often the meter changes", async () => {
  const signature = fc.constantFrom("4/4", "3/4", "7/8", "6/8", "9/8", "12/8");
  await fc.assert(
    fc.property(starts, fc.array(signature, { minLength: 2, maxLength: 12 }), (played, signatures) => {
      const notes = played.map((startBeats, index) => ({ pitch: 12 + (index % 116), startBeats, durationBeats: 0.5 }));
      let text = notes.map((note) => serializePitchNote(note, signatures[0])).join("\n");
      // The slice moves the indexes by one, so `signatures[index]` is the meter before `next`.
      signatures.slice(1).forEach((next, index) => {
        text = reencodeRavoscriptForTimeSignature(text, signatures[index], next);
      });
      // Splitting an empty text would give one empty line, which has no note to read.
      const lines = text === "" ? [] : text.split("\n");
      // Each line is parsed alone, so a result stays paired with the note it came from.
      const found = lines.map((line) => parseRavoScript(line, signatures.at(-1)).notes[0]!.startBeats);
      expect(found).toHaveLength(played.length);
      // The bound is the same after one change or eleven, so rounding errors must not add up.
      for (const [index, beats] of found.entries()) expect(Math.abs(beats - played[index]!)).toBeLessThan(0.002);
    }),
    { numRuns: 1000 },
  );
});

test("notes are written as before when the meter is the former one again", async () => {
  const signature = fc.constantFrom("4/4", "3/4", "7/8", "6/8", "9/8", "12/8");
  const others = fc.array(signature, { minLength: 1, maxLength: 4 });
  // Starts of up to 40 beats in whole thousandths.
  const thousandths = fc.array(fc.nat(40_000), { minLength: 1, maxLength: 9 });
  await fc.assert(
    fc.property(signature, others, thousandths, (first, between, places) => {
      const lines = places.map((place) =>
        serializePitchNote({ pitch: 60, startBeats: place / 1000, durationBeats: 1 }, first),
      );
      let text = lines.join("\n");
      let last = first;
      // Ends on the first meter whatever lies between, so the text has to come back character for
      // character.
      for (const next of [...between, first]) {
        text = reencodeRavoscriptForTimeSignature(text, last, next);
        last = next;
      }
      expect(text).toBe(lines.join("\n"));
    }),
    { numRuns: 2000 },
  );
  // What lies on a musical place needs no further digit.
  expect(reencodeRavoscriptForTimeSignature("N: C4 @1:1.25 → 1\nN: C4 @1:1.124 → 1", "4/4", "6/8")).toBe(
    "N: C4 @1:1.167 → 1\nN: C4 @1:1.0827 → 1",
  );
});
