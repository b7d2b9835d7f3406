import { expect, test } from "vitest";
import { CardSupply } from "./cardSupply.ts";

const PIECE_MS = 128 / 48;

interface Card {
  /** What it takes at once. */
  pieces: number;
  /** How much faster or slower its clock goes than the machine's. */
  speed?: number;
  /** Holds up the machine for so long, twice. */
  lateMs?: number;
}

/** How often a card with buffers of two pieces ran out of sound in a minute. */
function countGaps({ pieces, speed = 1, lateMs = 0 }: Card): number {
  const supply = new CardSupply(2 * PIECE_MS);
  let gaps = 0;
  let freeAt = 0;
  const takes = Math.round(60_000 / (pieces * PIECE_MS));
  for (let take = 1; take <= takes; take++) {
    const dueMs = (5000 + take * pieces * PIECE_MS) / speed;
    if (take === Math.round(takes / 3) || take === Math.round(takes / 2)) freeAt = dueMs + lateMs;
    const startMs = Math.max(dueMs + (take % 3), freeAt);
    for (let piece = 0; piece < pieces; piece++) if (supply.hasRunOut(startMs + piece / 10, PIECE_MS)) gaps++;
  }
  return gaps;
}

test.each<Card & { card: string; gaps: number }>([
  { card: "in time", pieces: 2, gaps: 0 },
  { card: "with a slow clock", pieces: 2, speed: 0.9995, gaps: 0 },
  { card: "with a fast clock", pieces: 2, speed: 1.0005, gaps: 0 },
  { card: "that takes more at once than was agreed", pieces: 8, gaps: 0 },
  { card: "given its sound a little late", pieces: 2, lateMs: 4, gaps: 0 },
  { card: "given its sound too late", pieces: 2, lateMs: 12, gaps: 2 },
  { card: "of a machine that slept", pieces: 2, lateMs: 3000, gaps: 0 },
])("a card $card has $gaps gaps", ({ gaps, ...card }) => {
  expect(countGaps(card)).toBe(gaps);
});
