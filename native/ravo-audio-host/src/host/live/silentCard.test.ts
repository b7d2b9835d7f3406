/*
 * Checks SilentCard against a clock given by hand, at 48 frames per millisecond.
 */
import { expect, test } from "vitest";
import { SilentCard } from "./silentCard.ts";
import { framesAhead, newSoundRing, readFrames, setFed, underruns, writeSound } from "./soundRing.ts";

test("takes sound as time passes, and doesn't make up for what it missed", () => {
  const ring = newSoundRing();
  const write = (frames: number) => writeSound(ring, new Float32Array(frames), new Float32Array(frames), frames);
  const card = new SilentCard(ring, 48_000, 0);
  // Underruns are counted only while the ring is marked as fed.
  setFed(ring, true);
  write(480);
  card.take(5);
  expect([readFrames(ring), framesAhead(ring), underruns(ring)]).toEqual([240, 240, 0]);
  card.take(1005);
  expect([framesAhead(ring), underruns(ring)]).toEqual([0, 1]);
  write(480);
  // Counted from 1005, 240 frames are due; counted from 10, it would be 48,000 and a second
  // underrun.
  card.take(1010);
  expect([framesAhead(ring), underruns(ring)]).toEqual([240, 1]);
});
