import { expect, test } from "vitest";
import { CardRest } from "./cardRest.ts";

const PIECE_MS = 128 / 48;
const BUFFER_MS = 2 * PIECE_MS;

/** Of a silent card that asks for so many pieces at once: how often the thread looks in a second, and how late it is. */
function lookAt(piecesAtOnce: number) {
  const rest = new CardRest();
  let [now, looks, mostLateMs] = [0, 0, 0];
  for (let piece = 0; piece < 3750; piece++) {
    // The next piece of several comes as soon as there is an answer.
    const isFirst = piece % piecesAtOnce === 0;
    const askedMs = isFirst ? piece * PIECE_MS : now + 0.05;
    for (; now < askedMs; looks++) now += rest.nextMs();
    if (isFirst) mostLateMs = Math.max(mostLateMs, now - askedMs);
    rest.end();
    rest.silence = { ms: BUFFER_MS, isFull: piece % 2 === 1 };
  }
  return { looksInASecond: looks / 10, mostLateMs };
}

test("in silence, the thread looks for the card's next question seldom, and hardly late", () => {
  for (const pieces of [1, 2, 8]) {
    const { looksInASecond, mostLateMs } = lookAt(pieces);
    expect(looksInASecond, `${pieces} at once`).toBeLessThan(1000);
    expect(mostLateMs, `${pieces} at once`).toBeLessThan(BUFFER_MS / 3);
  }
});

test("while something sounds, it is in time for every piece", () => {
  expect(new CardRest().nextMs()).toBeLessThan(PIECE_MS / 4);
});
