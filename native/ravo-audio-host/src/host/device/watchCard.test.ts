import { expect, onTestFinished, test, vi } from "vitest";
import { newSoundRing, readSound, writeSound } from "../live/soundRing.ts";
import { watchCard } from "./watchCard.ts";

test("a card has five seconds to begin, longer after each vain try, and is missed at once when it has played", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ring = newSoundRing();
  const sound = new Float32Array(1000);
  writeSound(ring, sound, sound, sound.length);
  const missedAfter = (vainTries: number, play = () => {}) => {
    const start = Date.now();
    const onLost = vi.fn();
    const endWatch = watchCard(ring, vainTries, onLost);
    play();
    while (onLost.mock.calls.length === 0) vi.advanceTimersByTime(250);
    endWatch();
    return [onLost.mock.lastCall?.[0], Date.now() - start];
  };
  expect([0, 1, 2].map((vainTries) => missedAfter(vainTries))).toEqual([
    [false, 5000],
    [false, 10_000],
    [false, 20_000],
  ]);
  const play = () => readSound(ring, new Float32Array(100), new Float32Array(100));
  expect(missedAfter(0, play)).toEqual([true, 1250]);
});
