/*
 * Puts one-second sines through the sample rate conversion, cut into blocks and joined again. One
 * test holds the result against a sine computed at the new rate, the other looks for folded tones
 * and for traces of the block borders.
 */
import { expect, test } from "vitest";
import { decibels } from "../dsp/testing/levels.ts";
import { levelAt, sine } from "../sampler/testing/sound.ts";
import { resample } from "./resample.ts";
import { joined } from "./soundSource.ts";

async function* blocksOf(sound: Float32Array, length: number) {
  for (let start = 0; start < sound.length; start += length) yield [sound.subarray(start, start + length)];
}

async function converted(hz: number, from: number, to: number, blockFrames = 1000): Promise<Float32Array> {
  const sound = Float32Array.from({ length: from }, (_, frame) => sine(hz, from, 1)(frame));
  const blocks: Float32Array[] = [];
  for await (const [left] of resample(blocksOf(sound, blockFrames), from, to)) blocks.push(left);
  return joined(blocks);
}

test.each([
  [44_100, 48_000],
  [48_000, 44_100],
  [96_000, 48_000],
  [8_000, 48_000],
  [192_000, 48_000],
  [47_999, 48_000],
])("from %i to %i Hz a sound keeps its length, its place and its highs", async (from, to) => {
  // From 44100 to 48000 Hz this is 18963 Hz, still below 22050, half the lower rate.
  const hz = 0.43 * Math.min(from, to);
  const sound = await converted(hz, from, to);
  expect(sound.length).toBe(to);
  // Only the middle half is compared, since near both ends the filter also reaches into silence.
  const middle = Math.round(to / 4);
  const worst = sound
    .subarray(middle, 3 * middle)
    .reduce((most, sample, frame) => Math.max(most, Math.abs(sample - sine(hz, to, 1)(middle + frame))), 0);
  expect(decibels(worst)).toBeLessThan(-50);
});

test("what the new rate has no room for is gone, and the blocks' length changes nothing", async () => {
  const folded = await converted(30_000, 96_000, 48_000);
  // Without the filter, 30000 Hz would come back at 48000 - 30000 = 18000 Hz.
  expect(levelAt(18_000, folded, 48_000)).toBeLessThan(-85);
  // Blocks of 10 frames are shorter than the filter, so its input has to be carried across several
  // of them.
  const [a, b] = [await converted(997, 44_100, 48_000, 10), await converted(997, 44_100, 48_000, 44_100)];
  expect(a.findIndex((sample, frame) => Math.abs(sample - b[frame]) > 1e-6)).toBe(-1);
});
