import { expect, test } from "vitest";
import { CardPauses } from "./cardPauses.ts";

const PIECE_MS = 128 / 48;

/** Asks for buffers of so many pieces, the last one late by so much, and answers how many came too late. */
function countLate(pieces: number, lateMs = 0): number {
  const pauses = new CardPauses();
  const buffers = 50;
  let late = 0;
  for (let buffer = 1; buffer <= buffers; buffer++) {
    const startMs = 1000 + buffer * pieces * PIECE_MS + (buffer === buffers ? lateMs : 0);
    for (let piece = 0; piece < pieces; piece++) {
      const isTooLate = pauses.isTooLate(startMs + piece / 10, PIECE_MS);
      // What came before the first one is no pause.
      if (isTooLate && (buffer > 1 || piece > 0)) late++;
    }
  }
  return late;
}

test("a card that has caught up once is late again as before", () => {
  const pauses = new CardPauses();
  let nowMs = 1000;
  const isLateAfter = (pausedMs: number) => {
    nowMs += pausedMs;
    return pauses.isTooLate(nowMs, PIECE_MS);
  };
  for (let piece = 0; piece < 100; piece++) isLateAfter(PIECE_MS);
  expect(isLateAfter(200)).toBe(true);
  for (let piece = 0; piece < 75; piece++) isLateAfter(0.1);
  for (let piece = 0; piece < 1000; piece++) isLateAfter(PIECE_MS);
  expect(isLateAfter(25)).toBe(true);
});

test("a card that takes much at once isn't late when it pauses until that is played", () => {
  expect([1, 2, 4, 8, 16, 32].map((pieces) => countLate(pieces))).toEqual([0, 0, 0, 0, 0, 0]);
  expect([1, 2, 4, 8].map((pieces) => countLate(pieces, 25))).toEqual([1, 1, 1, 1]);
});
