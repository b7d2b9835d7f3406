/*
 * Feeds a meter a second of steady sound, then five of silence, and expects exact zeros, which a
 * purely exponential fall wouldn't have reached by then.
 */
import { expect, test } from "vitest";
import { LevelMeter } from "./levelMeter.ts";

test("a meter sinks to nothing after the last sound", () => {
  const [rate, frames] = [48000, 480];
  const meter = new LevelMeter(rate);
  const loud = new Float32Array(frames).fill(0.9);
  for (let block = 0; block < 100; block += 1) meter.read({ left: loud, right: loud }, frames);
  expect(meter.rms).toBeCloseTo(0.9, 2);
  for (let block = 0; block < 500; block += 1) meter.rest(frames);
  expect([meter.peak, meter.rms]).toEqual([0, 0]);
});
