/*
 * Checks the loudness meter at two sample rates with tones that change level in steps. Each case
 * is rendered to samples and fed straight to the meter, after which one of its getters is compared
 * with the expected value. The cases cover the gates, the highest momentary and short-term
 * loudness, and the loudness range.
 */
import { describe, expect, test } from "vitest";
import { Loudness } from "./loudness.ts";

// The synthetic signals of EBU Tech 3341 and 3342: tones of 1 kHz on both sides, whose levels are in dBFS.

type Steps = readonly (readonly [level: number, seconds: number])[];
/**
 * As an amplitude this is exactly 0, since 10 ** -Infinity is 0.
 */
const SILENCE = Number.NEGATIVE_INFINITY;
const repeated = (times: number, steps: Steps): Steps => Array.from({ length: times }, () => steps).flat();

function measure(steps: Steps, sampleRate: number): Loudness {
  const loudness = new Loudness(sampleRate);
  // Runs on through all steps, so that the tone keeps its phase where the level changes.
  let frame = 0;
  for (const [level, seconds] of steps) {
    const amplitude = 10 ** (level / 20);
    const tone = Float32Array.from({ length: Math.round(seconds * sampleRate) }, () => {
      return amplitude * Math.sin((2 * Math.PI * 1000 * frame++) / sampleRate);
    });
    loudness.measure(tone, tone, 0, tone.length);
  }
  return loudness;
}

describe.each([44100, 48000])("at %i Hz", (sampleRate) => {
  test.each<[number, Steps]>([
    [-23, [[-23, 20]]],
    [-33, [[-33, 20]]],
    [
      -23,
      [
        [-36, 10],
        [-23, 60],
        [-36, 10],
      ],
    ],
    [
      -23,
      [
        [-72, 10],
        [-36, 10],
        [-23, 60],
        [-36, 10],
        [-72, 10],
      ],
    ],
    [
      -23,
      [
        [-26, 20],
        [-20, 20.1],
        [-26, 20],
      ],
    ],
  ])("integrates to %d LUFS", (expected, steps) => {
    // In the second row of three steps, the first mean is about -24.2 LUFS with the quiet ends
    // included. That puts the gate near -34.2, which drops the -36 parts and leaves -23.
    expect(Math.abs(measure(steps, sampleRate).integrated! - expected)).toBeLessThan(0.1);
  });

  test("finds the loudest 3 s and 400 ms, wherever they begin", () => {
    // Most of these starts lie between the gating blocks, which begin 100 ms apart. The maxima are
    // found only because they are updated at every 10 ms step.
    for (let index = 0; index < 20; index++) {
      const { shortTermMax } = measure(
        [
          [SILENCE, 0.15 * index],
          [-23, 3],
          [SILENCE, 1],
        ],
        sampleRate,
      );
      const { momentaryMax } = measure(
        [
          [SILENCE, 0.02 * index],
          [-23, 0.4],
          [SILENCE, 1],
        ],
        sampleRate,
      );
      expect(Math.abs(shortTermMax! + 23)).toBeLessThan(0.1);
      expect(Math.abs(momentaryMax! + 23)).toBeLessThan(0.1);
    }
    // One cycle lasts exactly 3 s, so every full window holds the same mix wherever it begins:
    // (1.34 * 0.01 + 1.66 * 0.001) / 3 is about 0.005, or -23 dB. The 400 ms cycles below work
    // alike.
    const { shortTermMax } = measure(
      repeated(5, [
        [-20, 1.34],
        [-30, 1.66],
      ]),
      sampleRate,
    );
    const { momentaryMax } = measure(
      repeated(25, [
        [-20, 0.18],
        [-30, 0.22],
      ]),
      sampleRate,
    );
    expect(Math.abs(shortTermMax! + 23)).toBeLessThan(0.1);
    expect(Math.abs(momentaryMax! + 23)).toBeLessThan(0.1);
  });

  test.each<[number, Steps]>([
    [
      10,
      [
        [-20, 20],
        [-30, 20],
      ],
    ],
    [
      5,
      [
        [-20, 20],
        [-15, 20],
      ],
    ],
    [
      20,
      [
        [-40, 20],
        [-20, 20],
      ],
    ],
    [
      15,
      [
        [-50, 20],
        [-35, 20],
        [-20, 20],
        [-35, 20],
        [-50, 20],
      ],
    ],
  ])("ranges over %d LU", (expected, steps) => {
    // In the last case the gate lies near -47 LUFS and drops the -50 parts, so the range runs from
    // -35 to -20.
    expect(Math.abs(measure(steps, sampleRate).range! - expected)).toBeLessThan(1);
  });
});
