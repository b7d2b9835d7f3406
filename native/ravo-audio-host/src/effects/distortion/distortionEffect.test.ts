/*
 * Plays steady tones through the distortion and checks its spectrum, level and delay. False tones
 * are found with a Fourier transform of the end of the output, overtones by comparing the levels
 * at two frequencies. The measurements start late in the output, when the filters have settled.
 */
import { expect, test } from "vitest";
import { FourierTransform } from "../../dsp/fourierTransform.ts";
import { decibels, peakOf } from "../../dsp/testing/levels.ts";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { levelAt, soundOf, through, tone } from "../testing/sound.ts";

const RATE = 48000;
const CURVES = [0, 1, 2, 3];

test.each(CURVES)("curve %i adds no audible false tones in quality 1, at full drive", (curve) => {
  for (const hz of [1000, 2500, 5000, 8000]) {
    const params = { wet: 1, amount: 1, toneHz: 20000, curve, quality: 1 } as const;
    expect(falseTonesDb(params, hz), `${hz} Hz`).toBeLessThan(-60);
  }
});

/** The loudest tone that is no multiple of the played one, below 20 kHz and compared with the played one. */
function falseTonesDb(params: Parameters<typeof descriptorOf<"distortion">>[1], hz: number) {
  const size = 2 ** 14;
  // An odd number of whole periods fits the transform, so the tone falls on a single line without
  // a window. As the size is a power of two, an overtone folded back once at half the sample rate
  // can't land on a multiple of `turns` and pass for a true one. For 1000 Hz, 341.33 becomes 341.
  const turns = Math.round((hz * size) / RATE) | 1;
  const wave = tone((turns * RATE) / size, RATE);
  const { left } = through(createEffect(descriptorOf("distortion", params), RATE), soundOf(3 * size, wave));
  const real = Float64Array.from(left.subarray(2 * size));
  const imaginary = new Float64Array(size);
  new FourierTransform(size).transform(real, imaginary);
  const levels = real.subarray(0, (20000 * size) / RATE).map((value, line) => Math.hypot(value, imaginary[line]!));
  return decibels(Math.max(...levels.filter((_, line) => line % turns !== 0)) / levels[turns]!);
}

test.each(CURVES)("curve %i adds overtones with the drive, not loudness", (curve) => {
  const overtones = [0.1, 0.4, 1].map((amount) => {
    const distortion = createEffect(descriptorOf("distortion", { wet: 1, amount, curve, toneHz: 20000 }), RATE);
    const { left } = through(distortion, soundOf(RATE, tone(200, RATE)));
    expect(peakOf(left, RATE / 2)).toBeGreaterThan(0.35);
    expect(peakOf(left, RATE / 2)).toBeLessThan(0.75);
    return levelAt(left, 600, RATE, RATE / 2) / levelAt(left, 200, RATE, RATE / 2);
  });
  expect(overtones).toEqual(overtones.toSorted((a, b) => a - b));
  expect(overtones[2]).toBeGreaterThan(0.2);
});

test("quality 1 comes exactly 6 frames later, so that dry and wet stay together", () => {
  const distortion = createEffect(descriptorOf("distortion", { wet: 0.5, amount: 0, quality: 1 }), RATE);
  const input = soundOf(RATE, tone(3000, RATE, 0.01));
  const { left } = through(distortion, input);
  expect(distortion.latencyFrames).toBe(6);
  // At 3000 Hz, 6 frames are 0.375 of a period. Two equal halves that far apart would only add up
  // to about 0.38.
  const together = levelAt(left, 3000, RATE, RATE / 2) / 0.01;
  expect(together).toBeGreaterThan(0.95);
});

test("tone darkens and output scales the wet sound", () => {
  const highs = (params: object) => {
    const distortion = createEffect(descriptorOf("distortion", { wet: 1, amount: 0, ...params }), RATE);
    return decibels(levelAt(through(distortion, soundOf(RATE, tone(8000, RATE, 0.01))).left, 8000, RATE, RATE / 2));
  };
  // A one-pole low-pass takes 3 dB off a tone at its corner and some 18 dB three octaves above it.
  expect(highs({ toneHz: 8000 }) - highs({ toneHz: 1000 })).toBeGreaterThan(12);
  expect(highs({ outputDb: 6 }) - highs({ outputDb: 0 })).toBeCloseTo(6, 1);
});
