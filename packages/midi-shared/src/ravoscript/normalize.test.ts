/*
 * Checks that overlapping notes of one pitch are resolved the same way in parsed notes and in the
 * clip's text. Fixed cases come first: cuts, drops, line maps, and texts that must come back
 * unchanged. Property tests then build random clips, normalise them and parse the result,
 * comparing what sounds before and after. Several tests guard one danger: positions and lengths
 * rounded to thousandths can make notes overlap that only touched, and such notes must not be
 * lost.
 */
import * as fc from "fast-check";
import { beforeAll, expect, test, vi } from "vitest";
import { DURATION_REGEX } from "./duration.ts";
import { reencodeRavoscriptForTimeSignature } from "./meterReencoding.ts";
import { normalizeRavoScript, normalizeRavoScriptLines, parseRavoScript } from "./normalize.ts";
import { resolveRavoScriptNoteOverlaps } from "./overlaps.ts";
import type { RavoScriptNote } from "./parser.ts";
import { serializePitchNote } from "./serializer.ts";

// Fractions such as `1/2` after the arrow trigger the parser's old-format warning. `void` matters:
// vitest calls a function returned from `beforeAll` as cleanup, and a spy is a function.
beforeAll(() => void vi.spyOn(console, "warn").mockReturnValue());

test("resolves same-pitch overlaps and keeps the rest of the text", () => {
  // The map lists old→new line numbers of kept lines. A C4 at 0 lasting 2 beats is cut to 1 by a
  // C4 at beat 1. If the later one starts at 0.1, the piece is under the 0.25 minimum and the line
  // is dropped. Among identical lines the last note survives but is written at the first one's
  // place, hence `0→0` for three repeats.
  const cases: [lines: string[], normalized: string[], lineMap: string][] = [
    [["N: C4 @1:1 → 2", "N: C4 @1:2 → 1"], ["N: C4 @1:1 → 1", "N: C4 @1:2 → 1"], "0→0 1→1"],
    [["N: C4 @1:1 → 2", "N: C4 @1:1.1 → 1"], ["N: C4 @1:1.1 → 1"], "1→0"],
    [["N: C4 @1:1 → 2", "N: C4 @1:1 → 1"], ["N: C4 @1:1 → 1"], "1→0"],
    [["N: C4 @1:1 → 1", "N: C4 @1:1 → 1", "N: C4 @1:1 → 1"], ["N: C4 @1:1 → 1"], "0→0"],
    [
      ["N: C4 @1:1 → 2", "N: E4 @1:1 → 1", "N: C4 @1:1 → 2", "N: C4 @1:2 → 1"],
      ["N: C4 @1:1 → 1", "N: E4 @1:1 → 1", "N: C4 @1:2 → 1"],
      "0→0 1→1 3→2",
    ],
    [["N: C4 @1:1 -> 3 ~80", "N: C4 @1:2.5 → 1"], ["N: C4 @1:1 -> 1.5 ~80", "N: C4 @1:2.5 → 1"], "0→0 1→1"],
    [["N: C4 @1:1 → 1/2", "N: C4 @1:2 → 1"], ["N: C4 @1:1 → 1", "N: C4 @1:2 → 1"], "0→0 1→1"],
    [["N: C4 @1:1 → 1", "N: C4 @1:1 → 1", ""], ["N: C4 @1:1 → 1", ""], "0→0 2→1"],
  ];
  // Nothing here may change: neighbours that just touch, overlaps between different pitches, rests
  // and chords (which the resolver doesn't compare), lengthless notes, odd spacing and unreadable
  // lines.
  const untouched = [
    ["N: C4 @1:1 → 1", "N: C4 @1:2 → 1"],
    ["N: C4 @1:1 → 4", "N: E4 @1:2 → 1"],
    ["N: rest @1:1 → 1", "N: rest @1:1 → 1"],
    ["N: C4 @1:1 → 0", "N: C4 @1:1 → 0"],
    ["C: Cmaj @1:1 → 4", "C: Cmaj @1:1 → 4", "N: C4 @1:1 → 4"],
    ["  N: C4 @1:1 -> 1  loud ", "// verse", "", "nonsense"],
    [""],
  ];
  for (const lines of untouched) cases.push([lines, lines, lines.map((_, line) => `${line}→${line}`).join(" ")]);
  for (const [lines, normalized, expectedMap] of cases) {
    // Lines are split at `\n`, so a carriage return stays attached to its line. When the last line
    // is dropped, the one left at the end of the text has to go too.
    for (const end of ["\n", "\r\n"]) {
      const { source, lineMap } = normalizeRavoScriptLines(lines.join(end));
      expect(source).toBe(normalized.join(end));
      expect([...lineMap].map((pair) => pair.join("→")).join(" ")).toBe(expectedMap);
    }
  }
});

// The middle note has 0.05 beats before the next one and is dropped, yet the first still ends at
// its start, 1, and not at 1.05.
test("a dropped note still cuts the one before it", () => {
  const c4 = (startBeats: number, durationBeats: number): RavoScriptNote => {
    return { type: "note", pitch: 60, startBeats, durationBeats, velocity: 100, sourceLine: "" };
  };
  const given = [c4(0, 4), c4(1, 0.1), c4(1.05, 1)];
  expect(resolveRavoScriptNoteOverlaps(given)).toEqual([c4(0, 1), c4(1.05, 1)]);
  // The resolver gives copies, so the caller's note keeps its 4 beats.
  expect(given[0]).toEqual(c4(0, 4));
});

test("notes come in order of start, errors in order of lines", () => {
  // The parser trims each line, so the error texts carry no carriage return.
  const script = parseRavoScript("N: E4 @1:2 → 1\r\nzz\r\nN: C4 @1:1 → 1\r\naa");
  expect(script.notes.map((note) => note.noteName)).toEqual(["C4", "E4"]);
  expect(script.errors).toEqual(["Unknown line format: zz", "Unknown line format: aa"]);
});

test("a note that is cut by the text's rounding is never dropped", () => {
  // Rounded sixths of a beat: the note at 1.167 lasts 0.167 and so ends at 1.334, 0.001 after the
  // next one starts. Its piece of 0.166 is below the usual minimum, so only the exception for
  // rounding keeps it.
  const triplets = ["1", "1.167", "1.333", "1.5", "1.667", "1.833", "2"].map((beat) => `N: C4 @1:${beat} → 0.167`);
  expect(normalizeRavoScript(triplets.join("\n")).split("\n")).toHaveLength(7);
  // 0.1 + 0.2 and 0.3 differ in floating point; that difference mustn't count as an overlap and
  // rewrite the line.
  const touching = "N: C4 @1:1.1 → 0.2\nN: C4 @1:1.3 → 0.2";
  expect(normalizeRavoScript(touching)).toBe(touching);
});

test("a note without length drops no real one", () => {
  // Both start at 0, with the lengthless note written second. Sorting by start alone would make it
  // the later note, leaving a piece of 0 of the real one, which would be dropped.
  const text = "N: C4 @1:1 → 1\nN: C4 @1:1 → 0";
  expect(normalizeRavoScript(text)).toBe(text);
});

const signature = fc.constantFrom("4/4", "3/4", "7/8", "6/8", "9/8", "12/8");

test("notes that follow each other survive being written down and every change of meter", async () => {
  // Sixths, thirds and sevenths have no exact form in thousandths, so neighbours may overlap once
  // written. Lengths go down to 0.01, far below the 0.25 at which a cut note is normally dropped.
  const length = fc.oneof(fc.constantFrom(1 / 6, 1 / 3, 1 / 7, 0.1), fc.double({ min: 0.01, max: 2, noNaN: true }));
  const meters = fc.array(signature, { minLength: 1, maxLength: 6 });
  await fc.assert(
    fc.property(fc.array(length), meters, (durations, signatures) => {
      // Starts add up from the unrounded lengths, so each note begins exactly where the one before
      // it ends until both are written down.
      let startBeats = 0;
      const lines = durations.map((durationBeats) => {
        const line = serializePitchNote({ pitch: 60, startBeats, durationBeats }, signatures[0]);
        startBeats += durationBeats;
        return line;
      });
      let text = normalizeRavoScript(lines.join("\n"), signatures[0]);
      // After `slice(1)`, `index` points at the meter before `next` in the full list: for `["4/4",
      // "6/8"]`, index 0 is 4/4 and `next` is 6/8.
      for (const [index, next] of signatures.slice(1).entries()) {
        text = normalizeRavoScript(reencodeRavoscriptForTimeSignature(text, signatures[index], next), next);
      }
      expect(parseRavoScript(text, signatures.at(-1)).notes).toHaveLength(durations.length);
    }),
    { numRuns: 3000 },
  );
});

test("normalising changes durations only, keeps what sounds, and has nothing left to do the second time", async () => {
  // Few and close positions make collisions frequent. Bar 0 lies before the clip's start.
  const position = fc.constantFrom("0:1.5", "1:1", "1:1.1", "1:1.167", "1:1.333", "1:2", "2:1");
  const duration = fc.constantFrom("0", "0.0000004", "0.1", "0.167", "0.3333333", "1/8", "1", "2", "8");
  // C4 is listed twice so that two notes in three share a pitch and can overlap.
  const noteLine = fc
    .tuple(fc.constantFrom("C4", "C4", "E4"), position, duration, fc.constantFrom("", " ~90", "  "))
    .map(([name, place, length, rest]) => `N: ${name} @${place} → ${length}${rest}`);
  const otherLine = fc.constantFrom("", "// verse", "nonsense", "C: Am @1:1 → 1", "N: rest @1:1 → 1");
  const line = fc.oneof({ arbitrary: noteLine, weight: 6 }, otherLine);
  // Sorted as strings, because notes with the same start may come in another order once lines have
  // moved. The source line is left out, since its duration may be rewritten.
  const heard = (text: string, meter: string) =>
    parseRavoScript(text, meter)
      .notes.map((note) => [note.pitch, note.startBeats, note.durationBeats, note.velocity].join())
      .sort();
  const withoutDuration = (text: string) => text.replace(DURATION_REGEX, "");
  await fc.assert(
    fc.property(fc.array(line, { maxLength: 9 }), fc.constantFrom("\n", "\r\n"), signature, (lines, end, meter) => {
      const text = lines.join(end);
      const { source, lineMap } = normalizeRavoScriptLines(text, meter);
      // A second pass must find no overlap, even though the cut lengths were rounded when written.
      expect(normalizeRavoScript(source, meter)).toBe(source);
      expect(heard(source, meter)).toEqual(heard(text, meter));
      const kept = source.split(end);
      // Kept lines are numbered from 0 without gaps, in the order of the new text.
      expect([...lineMap.values()]).toEqual(kept.map((_, number) => number));
      // With no lines at all the text is still one empty line, so the map has an entry while
      // `lines[0]` is undefined.
      for (const [from, to] of lineMap) expect(withoutDuration(kept[to]!)).toBe(withoutDuration(lines[from] ?? ""));
    }),
    { numRuns: 5000 },
  );
});
