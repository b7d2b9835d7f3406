/*
 * Compares the filter's measured response with the textbook curve for each mode, slope and rate.
 * Here the curve is warped at the rate under test, unlike the equalizer's, so the match can be
 * much closer.
 */
import { FILTER_MODES } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { responseDb } from "../testing/sound.ts";

const RATES = [44100, 48000, 96000];

/** The response that the studio draws for a filter. */
function drawnDb(hz: number, cutoffHz: number, q: number, mode: string, slopeDbOct: number, sampleRate: number) {
  const warp = (frequency: number) => Math.tan((Math.PI * frequency) / sampleRate);
  // The same upper limit as in the filter. 18000 Hz stays below it even at 44100 Hz, where it is
  // 19845 Hz.
  const w = warp(hz) / warp(Math.min(cutoffHz, 0.45 * sampleRate));
  const section = (quality: number) => {
    // The modes share one denominator and differ in what stands above it; at the cutoff, w = 1,
    // bandpass gives 1 and notch 0.
    const tops: Record<string, number> = { lowpass: 1, highpass: w ** 2, bandpass: w / quality, notch: 1 - w ** 2 };
    return Math.abs(tops[mode]!) / Math.hypot(1 - w ** 2, w / quality);
  };
  // A q of 0.7071 leaves the second section at 1.306563, which makes the pair flat.
  const gain = slopeDbOct === 12 ? section(q) : section(0.541196) * section((1.306563 * q) / Math.SQRT1_2);
  return 20 * Math.log10(gain);
}

test.each(FILTER_MODES)("a %s follows its drawn response at every slope and rate, up to half the rate", (mode) => {
  for (const sampleRate of RATES) {
    for (const slopeDbOct of [12, 24] as const) {
      for (const [cutoffHz, q] of [
        [100, 0.7],
        [1000, 4],
        [18000, 1],
      ] as const) {
        const filter = createEffect(descriptorOf("filter", { mode, cutoffHz, q, slopeDbOct }), sampleRate);
        for (const { hz, db } of responseDb(filter, sampleRate)) {
          const drawn = drawnDb(hz, cutoffHz, q, mode, slopeDbOct, sampleRate);
          // What lies 60 dB down can't be heard beside the rest.
          if (drawn > -60) expect(Math.abs(db - drawn), `${hz} Hz of ${cutoffHz} Hz`).toBeLessThan(0.1);
        }
      }
    }
  }
});
