/*
 * Measures the reverb from outside: impulses, tones and noise run through an effect made by
 * `createEffect`, and the tests take decay time, onset, width and loudness from what comes out.
 * Since `reverb` sets `wet` to 1 unless a test says otherwise, the measurements are of the
 * reverberated sound. Limits are ratios or decibels with some room, because diffusion and
 * modulation make the tail irregular.
 */
import { expect, test } from "vitest";
import { decibels, peakOf, rmsOf } from "../../dsp/testing/levels.ts";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { noise, soundOf, through, tone } from "../testing/sound.ts";

const RATE = 48000;

type Params = Parameters<typeof descriptorOf<"reverb">>[1];

function reverb(params: Params, sampleRate = RATE) {
  return createEffect(descriptorOf("reverb", { wet: 1, ...params }), sampleRate);
}

test.each([
  { decaySeconds: 0.2 },
  { decaySeconds: 1.5, size: 0.5 },
  { decaySeconds: 1.5, size: 1.5 },
  { decaySeconds: 2.8, size: 1.05, dampingHz: 5500 },
  { decaySeconds: 6 },
  { decaySeconds: 1.5, sampleRate: 44100 },
  { decaySeconds: 1.5, sampleRate: 96000 },
])("falls by 60 dB in its decay time: %o", ({ sampleRate = RATE, ...params }) => {
  // The band at 500 Hz lies far below the damping frequencies listed above. The error is relative:
  // a decay of 0.2 s may measure as 0.18 to 0.22 s.
  expect(Math.abs(decayOf(params, 500, sampleRate) / params.decaySeconds - 1)).toBeLessThan(0.1);
});

test("the highs die away sooner, the more the lower the damping", () => {
  const decays = [16000, 6000, 1000].map((dampingHz) => decayOf({ decaySeconds: 1.5, dampingHz }, 6000, RATE));
  expect(decays[0]).toBeGreaterThan(1.2);
  expect(decays[1]! / decays[0]!).toBeLessThan(0.9);
  expect(decays[2]! / decays[1]!).toBeLessThan(0.6);
});

/** The time to fall by 60 dB in the octave around a frequency, from the energy that is left at each moment. */
function decayOf(params: Params & { decaySeconds: number }, hz: number, sampleRate: number) {
  // Long enough for the tail to fall by about 78 dB, so that cutting it off hardly changes the
  // energy left at the 35 dB point.
  const frames = Math.ceil((1.3 * params.decaySeconds + 0.3) * sampleRate);
  const { left } = through(
    reverb(params, sampleRate),
    soundOf(frames, (frame) => (frame === 0 ? 1 : 0)),
  );
  // Damping makes the highs die away sooner, so a decay time only means something within one band.
  const band = createEffect(
    descriptorOf("filter", { mode: "bandpass", cutoffHz: hz, q: 1.4, slopeDbOct: 24 }),
    sampleRate,
  );
  const heard = through(band, { left, right: left }).left;
  // The extra last entry stays 0, which lets the sum run backwards without a special case. Such
  // sums never rise with time, unlike the samples, so each level is crossed just once.
  const energies = new Float64Array(frames + 1);
  for (let frame = frames - 1; frame >= 0; frame--) energies[frame] = energies[frame + 1]! + heard[frame]! ** 2;
  const fallen = (db: number) => energies.findIndex((energy) => energy < energies[0]! * 10 ** (-db / 10)) / sampleRate;
  // The 30 dB between these points are doubled to make 60. Leaving out the first 5 dB keeps the
  // onset from counting: with a decay of 1.5 s, the points lie 0.75 s apart.
  return 2 * (fallen(35) - fallen(5));
}

test("sounds alike after a pause, whatever was heard before", () => {
  const heard = (isEarlier: boolean) => {
    const click = (frame: number) => (frame === 6 * RATE || (isEarlier && frame === 1000) ? 1 : 0);
    return through(reverb({ decaySeconds: 0.5 }), soundOf(8 * RATE, click)).left.subarray(6 * RATE);
  };
  const [alone, later] = [heard(false), heard(true)];
  // The earlier click has long died away after 6 s, so a difference could come from the modulation
  // of the delay lines, which has to be at the same angle in both runs.
  expect(peakOf(alone.map((sample, frame) => sample - later[frame]!))).toBeLessThan(1e-5 * peakOf(alone));
});

test("begins after the pre-delay", () => {
  const { left } = through(
    reverb({ preDelayMs: 150 }),
    soundOf(RATE, (frame) => (frame === 0 ? 1 : 0)),
  );
  // If nothing were heard, this would be -1 and fail the lower limit.
  const begin = left.findIndex((sample) => Math.abs(sample) > 1e-3);
  expect(begin / RATE).toBeGreaterThanOrEqual(0.15);
  expect(begin / RATE).toBeLessThan(0.155);
});

test("leaves out the lows, and is as wide as asked", () => {
  const lows = (lowCutHz: number) => {
    const { left } = through(reverb({ lowCutHz }), soundOf(2 * RATE, tone(60, RATE)));
    return rmsOf(left, RATE);
  };
  expect(decibels(lows(1000) / lows(20))).toBeLessThan(-30);

  const random = noise();
  const sound = soundOf(2 * RATE, random);
  const levels = [0, 1, 2].map((width) => {
    const { left, right } = through(reverb({ width }), sound);
    const side = rmsOf(
      left.map((sample, frame) => (sample - right[frame]!) / 2),
      RATE,
    );
    return { side, all: decibels(Math.hypot(rmsOf(left, RATE), rmsOf(right, RATE))) };
  });
  expect(levels[0]!.side).toBe(0);
  // From width 1 to 2, the gain of the side rises from 0.5 to 0.632, which is 1.26 times as much.
  expect(levels[2]!.side).toBeGreaterThan(levels[1]!.side * 1.1);
  expect(Math.abs(levels[2]!.all - levels[1]!.all)).toBeLessThan(1);
});

test("a steady sound is about as loud wet as dry, whatever the decay", () => {
  for (const decaySeconds of [0.3, 1.5, 5]) {
    const random = noise();
    const { left } = through(reverb({ decaySeconds, lowCutHz: 20 }), soundOf(6 * RATE, random, noise(2)));
    // Noise spread evenly between -1 and 1 has an RMS of 1/√3, which the factor turns into 0 dB.
    // Only the last second counts, when even the decay of 5 s has built up.
    expect(Math.abs(decibels(rmsOf(left, 5 * RATE) * Math.sqrt(3))), `${decaySeconds} s`).toBeLessThan(6);
  }
});

test("no change of its settings makes the tail louder", () => {
  const long: Params = { decaySeconds: 10, size: 1.5 };
  const changes: Params[] = [{ decaySeconds: 10, size: 0.5 }, { decaySeconds: 0.1 }, { decaySeconds: 10, width: 2 }];
  for (const change of changes) {
    const effect = reverb(long);
    const { left } = through(
      effect,
      soundOf(3 * RATE, (frame) => (frame < RATE ? tone(220, RATE)(frame) : 0)),
      (frame) => {
        if (frame === 480 * 128) effect.configure(descriptorOf("reverb", { wet: 1, ...change }));
      },
    );
    // The tone stops after 1 s and the settings change at 1.28 s, so this is the peak of the
    // undisturbed tail in between.
    const before = peakOf(left, RATE, 480 * 128);
    expect(peakOf(left, 480 * 128)).toBeLessThan(1.3 * before);
  }
});
