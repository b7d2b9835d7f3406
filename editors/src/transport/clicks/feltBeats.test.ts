/*
 * Checks the distances from a starting beat to the coming clicks, with "!" marking downbeats, and
 * where a playhead lands after a number of beats, both with and without a loop.
 */
import { parseMeterInfo } from "@corvane/midi-shared";
import { expect, it } from "vitest";
import { advanceInLoop, feltBeatsFrom } from "./feltBeats.ts";

it("clicks on the beats of the bars, also across a loop's end", () => {
  const clicks = (meter: string, from: number, loop: [number, number] | null = null, count = 6) => {
    const span = loop && { start: loop[0], end: loop[1] };
    const beats = feltBeatsFrom(from, parseMeterInfo(meter), span).take(count);
    return Array.from(beats, ({ distanceBeats, isDownbeat }) => `${+distanceBeats.toFixed(6)}${isDownbeat ? "!" : ""}`);
  };
  expect(clicks("4/4", 0)).toEqual(["0!", "1", "2", "3", "4!", "5"]);
  expect(clicks("4/4", 1.1, null, 3)).toEqual(["0.9", "1.9", "2.9!"]);
  expect(clicks("6/8", 0, null, 4)).toEqual(["0!", "1.5", "3!", "4.5"]);
  // The loop's end is its start: only what comes after the jump counts.
  expect(clicks("4/4", 4, [2, 6])).toEqual(["0!", "1", "2", "3", "4!", "5"]);
  expect(clicks("4/4", 7, [4, 8], 2)).toEqual(["0", "1!"]);
  // After a loop of 4.5 beats, the first beat comes half a beat after the last.
  expect(clicks("4/4", 3, [0, 4.5])).toEqual(["0", "1!", "1.5!", "2.5", "3.5", "4.5"]);
  // The jump at 4 cuts the felt beat that began at 3, so a downbeat follows after one beat, not
  // 1.5.
  expect(clicks("6/8", 0, [0, 4])).toEqual(["0!", "1.5", "3!", "4!", "5.5", "7!"]);
  // No felt beat lies between 1.6 and 2.9, so the clicks end although six were asked for.
  expect(clicks("6/8", 0, [1.6, 2.9])).toEqual(["0!", "1.5"]);
  expect(clicks("4/4", 9.5, [0, 4], 2)).toEqual(["0.5", "1.5"]);
});

it("finds where the song is after any number of passes", () => {
  const loop = { start: 4, end: 8 };
  // From 2, 10 beats lead to 12, which wraps to 4, and 99 lead to 101, which wraps to 5.
  expect([1, 6, 10, 99].map((beats) => advanceInLoop(2, beats, loop))).toEqual([3, 4, 4, 5]);
  expect(advanceInLoop(8, 3, loop)).toBe(11);
  expect(advanceInLoop(2, 99, null)).toBe(101);
});
