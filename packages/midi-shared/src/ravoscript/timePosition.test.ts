/*
 * Checks the translation between bar:beat text and beats counted in quarter notes, once in each
 * direction. Reading and writing have separate tables, because several texts can stand for one
 * place and writing rounds to a thousandth of a felt beat. The last test covers the finer grid on
 * which parsed places from zero up are put.
 */
import { expect, test } from "vitest";
import { beatsToBarBeat, beatsToBarBeatParts, parseTimePosition } from "./timePosition.ts";
import { normalizeEngineTimingBeats } from "./timingGrid.ts";

test("reads positions", () => {
  // In "2.3.4" the 4 is a sixteenth: 4 + 2 + 3/4 = 6.75. A 5 can't be one, so "2.3.5" is beat 3.5,
  // and in 6/8 "1.2.2" is beat 2.2: 1.2 × 1.5 = 1.8.
  const cases: [text: string, meter: string, beats: number][] = [
    ["1:1", "4/4", 0],
    ["@2:3", "4/4", 6],
    ["2:3.02", "4/4", 6.02],
    ["2.3.02", "4/4", 6.25],
    ["2.3.4", "4/4", 6.75],
    ["2.3.5", "4/4", 6.5],
    ["1:5", "4/4", 4],
    ["0:1", "4/4", -4],
    ["1:2", "6/8", 1.5],
    ["1:1.333", "6/8", 0.4995],
    ["1.2.2", "6/8", 1.8],
    ["3:1", "9/8", 9],
    ["verse", "4/4", 0],
  ];
  for (const [text, meter, beats] of cases) expect(parseTimePosition(text, meter), text).toBe(beats);
});

test("writes positions", () => {
  // 3.9996 rounds up to beat 5 and stays in bar 1, for only compound meters carry into the next
  // bar.
  const cases: [beats: number, meter: string, text: string][] = [
    [1 / 3, "4/4", "1:1.333"],
    [1.8, "4/4", "1:2.8"],
    [4, "4/4", "2:1"],
    [3.9996, "4/4", "1:5"],
    [-1, "4/4", "0:0"],
    [1, "6/8", "1:1.667"],
    [2.5, "6/8", "1:2.667"],
    [4.5, "9/8", "2:1"],
    [4.5, "12/8", "1:4"],
  ];
  for (const [beats, meter, text] of cases) expect(beatsToBarBeat(beats, meter), text).toBe(text);
  // The parts turn NaN and negative beats into the start, whereas the text form above keeps -1 as
  // 0:0.
  expect(beatsToBarBeatParts(Number.NaN)).toEqual({ bar: 1, beat: 1 });
  expect(beatsToBarBeatParts(-3)).toEqual({ bar: 1, beat: 1 });
});

test("a compound bar's last instant is written as the next bar", () => {
  // 2.9997 / 1.5 + 1 rounds to beat 3, one past the two felt beats of 6/8.
  expect(beatsToBarBeat(2.9997, "6/8")).toBe("2:1");
  expect(beatsToBarBeatParts(8.9999, "9/8")).toEqual({ bar: 3, beat: 1 });
});

test("the timing grid rounds halves upward and knows no negative zero", () => {
  const beats = [1.0000004, 1.0000005, -0.0000025, -0.0000004].map(normalizeEngineTimingBeats);
  expect(beats).toEqual([1, 1.000001, -0.000002, 0]);
});
