/*
 * Checks the filter by its sound. The first test plays the same note with the filter open and with
 * it on, divides the two spectra so that the waveform's own partials cancel out, and compares what
 * remains with a curve calculated from the settings. The second lets two LFOs throw cutoff and Q
 * about for ten seconds and asks only for a bounded, finite output.
 */
import { FILTER_MODES, type SynthPatchUpdate } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { decibels, peakOf } from "../dsp/testing/levels.ts";
import { patchWith } from "./testing/patches.ts";
import { frequencyOf, play } from "./testing/sound.ts";
import { spectrumOf } from "./testing/spectrum.ts";

const SAW: SynthPatchUpdate = {
  oscA: { source: { mode: "synth", waveformPosition: 2 }, level: 1 },
  masterLevel: 1,
  amp: { envelope: { sustain: 1 } },
};

/** The curve that the editor draws, in decibels. */
function drawn(mode: string, frequency: number, cutoffHz: number, q: number, sampleRate: number): number {
  // The tangents match the filter's own frequency scale, which bends towards half the sample rate.
  // At the cutoff the ratio is 1 and the size 1 / q, so a lowpass with a Q of 4 gives 4, about 12
  // dB.
  const ratio = Math.tan((Math.PI * frequency) / sampleRate) / Math.tan((Math.PI * cutoffHz) / sampleRate);
  const size = Math.hypot(1 - ratio ** 2, ratio / q);
  const magnitudes: Record<string, number> = {
    lowpass: 1,
    highpass: ratio ** 2,
    bandpass: ratio / q,
    notch: Math.abs(1 - ratio ** 2),
  };
  return decibels(magnitudes[mode] / size);
}

test.each(FILTER_MODES)("the %s changes each partial as its curve says", (mode) => {
  const pitchMidi = 45;
  // The first 0.2 seconds are cut off, so that the note's onset doesn't blur the partials.
  const spectrum = (change: SynthPatchUpdate, sampleRate: number) =>
    spectrumOf(play(patchWith(SAW, change), { pitchMidi, seconds: 1.6, sampleRate }).left.subarray(0.2 * sampleRate));
  for (const sampleRate of [44100, 48000]) {
    const open = spectrum({}, sampleRate);
    for (const [cutoffHz, q] of [
      [250, 0.5],
      [1000, 1],
      [3000, 4],
      [9000, 12],
    ]) {
      const filtered = spectrum({ filter: { enabled: true, mode, cutoffHz, q } }, sampleRate);
      for (let partial = 1; partial * frequencyOf(pitchMidi) < 15000; partial++) {
        const frequency = partial * frequencyOf(pitchMidi);
        const bin = Math.round((frequency * 2 * open.length) / sampleRate);
        const curve = drawn(mode, frequency, cutoffHz, q, sampleRate);
        // Deeper down, as near the notch's zero, a tiny absolute error would be a large one in
        // decibels.
        if (curve > -50) expect(Math.abs(decibels(filtered[bin] / open[bin]) - curve)).toBeLessThan(0.1);
      }
    }
  }
});

test("the filter stays within bounds however fast it is moved", () => {
  const patch = patchWith(SAW, {
    filter: { enabled: true, cutoffHz: 600, q: 12 },
    lfo1: { enabled: true, waveform: "sampleHold", rateHz: 40 },
    lfo2: { enabled: true, waveform: "square", rateHz: 37 },
    modMatrix: [
      { source: "lfo1", target: "filterCutoff", depth: 1 },
      { source: "lfo2", target: "filterQ", depth: 1 },
      { source: "lfo1", target: "lfo1Rate", depth: 1 },
    ],
  });
  const { left } = play(patch, { pitchMidi: 33, seconds: 10 });
  expect(peakOf(left)).toBeLessThan(20);
  expect(left.every(Number.isFinite)).toBe(true);
});
