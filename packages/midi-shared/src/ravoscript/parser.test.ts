/*
 * Pins how one line of a clip's text becomes a note, rest, chord, error or empty result. Tables of
 * lines cover the accepted spellings, the values they give and the exact error messages. The
 * old-format warning is kept once per loaded module, so its test loads a fresh parser, while
 * others silence the console. The last test bounds the processor time for a very long line.
 */
import { afterEach, expect, test, vi } from "vitest";
import { parseRavoScriptLine } from "./parser.ts";

// Takes the spies on `console.warn` off again, so each test that needs silence must set its own.
afterEach(() => vi.restoreAllMocks());

test("reads notes and rests", () => {
  const c4 = { type: "note", noteName: "C4", pitch: 60, startBeats: 0, durationBeats: 1, velocity: 100 };
  // Some results are less obvious. `~ 90` with a space isn't a velocity, so the default 100 stays,
  // and `~300` isn't limited. In 6/8 a written beat is 1.5 beats long, so 1.333 starts at 0.333 ×
  // 1.5 = 0.4995. `1/8` is a fraction of a whole note, 0.5 beats, and `1/16×1.5` is 0.25 × 1.5 =
  // 0.375.
  const cases: [line: string, data: object, meter?: string][] = [
    ["N: C4 @1:1 → 1", c4],
    ["  N: C4 @1:1 -> 1 ~90  ", { ...c4, velocity: 90, sourceLine: "N: C4 @1:1 -> 1 ~90" }],
    ["N: C4 @1:1 – > 1", c4],
    ["N: C4 @1:1 ~60 → 2 loud", { ...c4, velocity: 60, durationBeats: 2 }],
    ["N: C4 @1:1 → 1 ~ 90", c4],
    ["N: C4 @1:1 → 1 ~300", { ...c4, velocity: 300 }],
    ["N: Db4 @1:1 → 1.5.2", { ...c4, noteName: "Db4", pitch: 61, durationBeats: 1.5 }],
    ["N: G#9 @1:1 → 1", { ...c4, noteName: "G#9", pitch: 128 }],
    ["N: C4 @1:1.333 → 1", { ...c4, startBeats: 0.4995 }, "6/8"],
    ["N: C4 @1.2.3 → 1/8", { ...c4, startBeats: 1.5, durationBeats: 0.5 }],
    ["N: C4 @1:1 → 1/16×1.5", { ...c4, durationBeats: 0.375 }],
    ["N: C4 @1:1 → 1/0", { ...c4, durationBeats: 0 }],
  ];
  vi.spyOn(console, "warn").mockReturnValue();
  for (const [line, data, meter] of cases) {
    // `toMatchObject` ignores fields that a case doesn't list, such as `sourceLine`; the second
    // argument names the failing line.
    expect(parseRavoScriptLine(line, meter), line).toMatchObject({ type: "note", data });
  }
  // A rest has velocity 0 even where the line says `~80`, and it has no pitch or name.
  expect(parseRavoScriptLine("N: rest @2:1 → 0.5 ~80")).toEqual({
    type: "note",
    data: { type: "rest", startBeats: 4, durationBeats: 0.5, velocity: 0, sourceLine: "N: rest @2:1 → 0.5 ~80" },
  });
});

test("reads chords and their styles", () => {
  // A rate is the plain fraction, so `1/8` gives 0.125, unlike a duration, where it means 0.5
  // beats. A direction counts only when a colon follows: `[strum↑]` has none, `[strum↑:]` goes up.
  // An unknown style falls back to block.
  const cases: [line: string, data: object][] = [
    ["C: Cm @1:1 → 1", { chordName: "Cm", style: { type: "block", direction: undefined, rate: undefined } }],
    ["C: C7(#9) @2:1 → 2 [strum↑:1/8] ~70", { startBeats: 4, style: { type: "strum", direction: "up", rate: 0.125 } }],
    ["C: Am @1:1 → 1 [arp↕:0.25]", { style: { type: "arp", direction: "alternate", rate: 0.25 } }],
    ["C: Am @1:1 → 1 [ STRUM :1/3]", { style: { type: "strum", direction: undefined, rate: 1 / 3 } }],
    ["C: Am @1:1 → 1 [strum↑]", { style: { type: "strum", direction: undefined, rate: undefined } }],
    ["C: Am @1:1 → 1 [strum↑:]", { style: { type: "strum", direction: "up", rate: undefined } }],
    ["C: Am @1:1 → 1 [roll:1/0]", { style: { type: "roll", direction: undefined, rate: undefined } }],
    ["C: Am @1:1 → 1 [pushed:/8]", { style: { type: "push", direction: undefined, rate: 0 } }],
    ["C: Am @1:1 → 1 [puls:1/8/2]", { style: { type: "pulse", direction: undefined, rate: 0.125 } }],
    ["C: Am @1:1 → 1 [Glide:1.2.3/4]", { style: { type: "block", direction: undefined, rate: undefined } }],
  ];
  for (const [line, data] of cases) expect(parseRavoScriptLine(line), line).toMatchObject({ type: "chord", data });
});

test("says what is wrong with a line", () => {
  const cases: [line: string, error: string][] = [
    ["X: C4 @1:1 → 1", "Unknown line format: X: C4 @1:1 → 1"],
    ["N: c4 @1:1", "Invalid note line format: N: c4 @1:1"],
    ["N: C4 @ 1:1 → 1", "Invalid note line format: N: C4 @ 1:1 → 1"],
    ["N: C4 @1:1 → ..", "Invalid note line format: N: C4 @1:1 → .."],
    ["N: C4 @1:1 → 1/4×.", "Invalid note line format: N: C4 @1:1 → 1/4×."],
    ["n: C4 @1:1 → 1", "Invalid note name: n: C4 @1:1 → 1"],
    ["N:C4 @1:1 → 1", "Invalid note name: N:C4 @1:1 → 1"],
    ["N: C-1 @1:1 → 1", "Invalid note name: N: C-1 @1:1 → 1"],
    ["N: Cb4 @1:1 → 1", "Invalid note name: Cb4"],
    ["C: Am @1:1", "Invalid chord line format: C: Am @1:1"],
    ["C: Am @1:1 → .", "Invalid chord line format: C: Am @1:1 → ."],
    ["C: C @1:1 → 1", "Invalid chord name: C: C @1:1 → 1"],
  ];
  vi.spyOn(console, "warn").mockReturnValue();
  for (const [line, error] of cases) expect(parseRavoScriptLine(line)).toEqual({ type: "error", error });
  // `trim` also removes a byte order mark, so a comment on a file's first line is still
  // recognised.
  for (const line of ["", " \t", "\uFEFF// verse", "-- intro", "# Part 1"]) {
    expect(parseRavoScriptLine(line)).toEqual({ type: "empty" });
  }
});

test("warns of the first version's format once", async () => {
  // The parser remembers in a module variable that it has warned, and earlier tests may have set
  // it. The import has to come after this reset to get a fresh one.
  vi.resetModules();
  const parser = await import("./parser.ts");
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // The first line is in the current format and stays silent. The second warns before its unknown
  // kind is looked at, and the third is also old but comes after the one warning.
  for (const line of ["N: C4 @1:1 → 1", " X: C4 → 1/8", "N: C4 @1.1.1 → 1/4"]) parser.parseRavoScriptLine(line);
  expect(warn.mock.calls).toEqual([["[RavoScriptParser] Legacy v1 format detected, converting to v2: X: C4 → 1/8"]]);
});

test("reads a hostile line in no time", () => {
  // The processor's time: a busy machine only takes longer by the clock.
  const started = process.cpuUsage();
  // Without a closing bracket the style search gets an empty string; with one, in the next line,
  // it matches from the first opening bracket.
  parseRavoScriptLine(`C: Am @1:1 → 1 ${"[".repeat(300_000)}`);
  parseRavoScriptLine(`C: Am @1:1 → 1 ${"[".repeat(300_000)}:x]`);
  // `cpuUsage` counts microseconds, so this allows one second.
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(1000);
});
