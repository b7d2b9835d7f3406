/*
 * Runs watchCard on fake time and measures how long it waits before it reports a loss. One ring
 * serves all the cases: a helper starts a watch, lets some sound be taken, then steps the clock
 * one check at a time until the report comes.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { newSoundRing, readSound, writeSound } from "../live/soundRing.ts";
import { watchCard } from "./watchCard.ts";

test("a card has five seconds to begin and is missed at once when it has played, later after each vain try or in a recording", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ring = newSoundRing();
  const sound = new Float32Array(1000);
  // Some sound has to be left to the end: an empty ring resets the idle count, and the loop below
  // would never finish. All the reads together take at most 830 of these 1000 frames.
  writeSound(ring, sound, sound, sound.length);
  const missedAfter = (vainTries: number, play = () => {}, isRecording = false) => {
    const start = Date.now();
    const onLost = vi.fn();
    const endWatch = watchCard(ring, { vainTries, isRecording: () => isRecording }, onLost);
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
  const play = () => readSound(ring, new Float32Array(10), new Float32Array(10));
  const playLong = () => {
    for (let check = 0; check < 40; check++) {
      play();
      vi.advanceTimersByTime(250);
    }
  };
  // Forty checks with sound make 10 s and count as lasting. Four idle ones then add 1 s, or twenty
  // add 5 s during a recording.
  expect(missedAfter(0, playLong)).toEqual([true, 11_000]);
  expect(missedAfter(0, playLong, true)).toEqual([true, 15_000]);
  // The first check still sees the one read, then 4, 8 or 16 idle ones follow: 250 + 4 * 250 =
  // 1250.
  expect([0, 1, 2].map((vainTries) => missedAfter(vainTries, play))).toEqual([
    [false, 1250],
    [false, 2250],
    [false, 4250],
  ]);
});
