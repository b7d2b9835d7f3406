/*
 * Sends difficult sounds through both modes of the limiter and checks that the ceiling holds, that
 * quiet sound passes unchanged and that the latency is as reported. Comparisons with the input are
 * shifted by `latencyFrames`. For peaks between the samples the output is interpolated by
 * `truePeakOf`, which shares no code with the limiter's own detector.
 */
import { describe, expect, test } from "vitest";
import { decibels, peakOf } from "../../dsp/testing/levels.ts";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { noise, soundOf, through, tone } from "../testing/sound.ts";

const RATE = 48000;

const random = noise(3);
const hostile: Record<string, (frame: number) => number> = {
  "white noise": () => 4 * random(),
  "single clicks": (frame) => (frame % 1000 === 500 ? 8 : 0),
  "a square wave": (frame) => 3 * Math.sign(Math.sin(frame * 0.07)),
  // Switches between 0.1 and 3 every 2400 frames, which is 50 ms, so the gain has to fall and
  // recover repeatedly.
  bursts: (frame) => (Math.floor(frame / 2400) % 2 ? 3 : 0.1) * Math.sin(frame * 0.3),
  "peaks between the samples": (frame) => 2 * Math.sin((Math.PI / 2) * frame + Math.PI / 4),
  "a loud chord": (frame) => 1.5 * (Math.sin(frame * 0.01) + Math.sin(frame * 0.0437) + Math.sin(frame * 0.3)),
};

describe.each([0, 1] as const)("in mode %i", (mode) => {
  test.each(Object.keys(hostile))("lets nothing of %s above its ceiling", (name) => {
    // The third pair has its threshold above the ceiling. The limiter then lowers the threshold to
    // the ceiling, which leaves no room for a gradual curve, as in the second pair.
    for (const [thresholdDb, ceilingDb] of [
      [-1, -0.3],
      [0, 0],
      [0, -6],
      [-20, -3],
    ] as const) {
      const limiter = createEffect(descriptorOf("limiter", { mode, thresholdDb, ceilingDb }), RATE);
      const output = through(limiter, soundOf(RATE / 4, hostile[name]!));
      // There is no tolerance here, so the limiter must round its ceiling down when a 32-bit
      // sample can't hold it exactly.
      expect(Math.max(peakOf(output.left), peakOf(output.right))).toBeLessThanOrEqual(10 ** (ceilingDb / 20));
    }
  });

  test("leaves what is below the threshold as it is", () => {
    const limiter = createEffect(descriptorOf("limiter", { mode, thresholdDb: -6, ceilingDb: -1 }), RATE);
    const input = soundOf(RATE / 4, tone(440, RATE, 0.49));
    const { left } = through(limiter, input);
    // Compares exact samples: 0.49 is just below the threshold of 0.501, so the gain has to be
    // exactly 1, not merely close to it.
    expect(left.subarray(limiter.latencyFrames)).toEqual(input.left.subarray(0, left.length - limiter.latencyFrames));
  });

  test("bends a steady low tone no more than it turns it down", () => {
    const limiter = createEffect(descriptorOf("limiter", { mode, thresholdDb: -20, ceilingDb: -20 }), RATE);
    const input = soundOf(RATE, tone(100, RATE));
    const { left } = through(limiter, input);
    const late = limiter.latencyFrames;
    // The tone peaks at 0.5 and the ceiling is 0.1, hence the factor 0.2. What remains is the
    // distortion, counted after the first half, when the gain has settled. A 100 Hz tone peaks
    // every 5 ms, which is also the limiter's shortest hold.
    const off = left.map((sample, frame) => (frame > RATE / 2 ? sample - 0.2 * input.left[frame - late]! : 0));
    expect(decibels(peakOf(off))).toBeLessThan(-70);
    expect(limiter.meter!.gainReductionDb).toBeCloseTo(decibels(0.5) + 20, 1);
    expect(limiter.meter!.inputDb).toBeCloseTo(decibels(0.5), 1);
  });
});

test("mode 1 keeps to the ceiling between the samples too", () => {
  // The samples of the first sound reach only 1.41, though the wave through them peaks at 2, so a
  // detector that sees just the samples misses 3 dB.
  for (const name of ["peaks between the samples", "a square wave", "a loud chord"]) {
    const limiter = createEffect(descriptorOf("limiter", { mode: 1, thresholdDb: -1, ceilingDb: -0.3 }), RATE);
    const { left } = through(limiter, soundOf(RATE / 8, hostile[name]!));
    expect(decibels(truePeakOf(left)), name).toBeLessThan(-0.3 + 0.1);
  }
});

test.each([
  { sampleRate: 48000, lookaheadMs: 2, frames: 97 },
  { sampleRate: 44100, lookaheadMs: 2, frames: 89 },
  { sampleRate: 44100, lookaheadMs: 5, frames: 221 },
  { sampleRate: 96000, lookaheadMs: 5, frames: 255 },
])("looks $lookaheadMs ms ahead at $sampleRate Hz by $frames frames", ({ sampleRate, lookaheadMs, frames }) => {
  // At 96000 Hz, 5 ms would be 480 frames, but the last row expects 255, as the lookahead is
  // capped.
  const limiter = createEffect(descriptorOf("limiter", { mode: 1, lookaheadMs }), sampleRate);
  const { left } = through(
    limiter,
    soundOf(1024, (frame) => (frame === 10 ? 0.5 : 0)),
  );
  expect(limiter.latencyFrames).toBe(frames);
  // Finds the click only if it comes out as exactly 0.5, so this also requires a gain of 1.
  expect(left.indexOf(0.5)).toBe(10 + frames);
});

/** By a long windowed sinc, at eight places between the samples. */
function truePeakOf(sound: Float32Array): number {
  const reach = 32;
  let peak = 0;
  // Leaves out both ends, so that the sum never reads outside the sound.
  for (let frame = reach; frame < sound.length - reach; frame++) {
    for (let part = 0; part < 1; part += 1 / 8) {
      let sum = 0;
      for (let offset = -reach; offset <= reach; offset++) {
        const distance = Math.PI * (offset - part);
        const sinc = distance === 0 ? 1 : Math.sin(distance) / distance;
        // The window falls to zero at 33 samples, just beyond the farthest distance of 32.875, so
        // cutting the sinc off leaves no step.
        sum += sound[frame + offset]! * sinc * (0.5 + 0.5 * Math.cos(distance / (reach + 1)));
      }
      peak = Math.max(peak, Math.abs(sum));
    }
  }
  return peak;
}
