/*
 * Sends tones through effects that have a `SpectrumTap` attached and checks the levels that
 * `readSpectrum` returns: their place, their height, and how they fall once no new sound arrives.
 * Reading has a side effect that the tests use, as a second read without sound in between counts
 * as silence.
 */
import { expect, test } from "vitest";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { soundOf, through, tone } from "../testing/sound.ts";
import { SpectrumTap } from "./spectrumTap.ts";

/**
 * The middle of a bin: 128 bins span 40 Hz to 20 kHz, a ratio of 500, in 127 equal steps.
 */
const binHz = (bin: number) => 40 * 500 ** (bin / 127);

test.each([44100, 96000])("shows a tone at its place and level at %i Hz", (sampleRate) => {
  for (const hz of [50, 440, 1000, 9000]) {
    const filter = createEffect(descriptorOf("filter"), sampleRate);
    filter.tap = new SpectrumTap(sampleRate);
    through(filter, soundOf(sampleRate / 2, tone(hz, sampleRate, 0.1)));
    const bins = filter.readSpectrum()!;
    expect(bins).toHaveLength(128);
    expect(bins.every(Number.isFinite)).toBe(true);
    const highest = bins.indexOf(Math.max(...bins));
    // Neighbouring bins are 0.049 apart on this scale, so the peak may be two bins off.
    expect(Math.abs(Math.log(binHz(highest) / hz))).toBeLessThan(0.1);
    // An amplitude of 0.1 is -20 dB; a tone between two lines of the transform reads up to 1.4 dB
    // lower.
    expect(bins[highest]).toBeGreaterThan(-22);
    expect(bins[highest]).toBeLessThan(-19);
    const octaveUp = bins.findIndex((_, bin) => binHz(bin) > 2.2 * hz);
    expect(bins[octaveUp]).toBeLessThan(-50);
  }
});

test("falls silent with the effect, and at once when that is no longer asked for sound", () => {
  const filter = createEffect(descriptorOf("filter"), 48000);
  expect(filter.readSpectrum()).toBeNull();
  filter.tap = new SpectrumTap(48000);
  through(filter, soundOf(12800, tone(1000, 48000)));
  expect(Math.max(...filter.readSpectrum()!)).toBeGreaterThan(-10);
  expect(Math.max(...filter.readSpectrum()!)).toBe(-120);
});

test("the analyser changes nothing and lets its picture fall by its decay", () => {
  const analyser = createEffect(descriptorOf("spectrum", { decay: 0.5 }), 48000);
  analyser.tap = new SpectrumTap(48000);
  const input = soundOf(12800, tone(1000, 48000));
  expect(through(analyser, input)).toEqual(input);
  const top = Math.max(...analyser.readSpectrum()!);
  // Silence is -120 dB, and a decay of 0.5 keeps half of the distance to it: a top of 0 dB would
  // fall to -60.
  expect(Math.max(...analyser.readSpectrum()!)).toBeCloseTo((top - 120) / 2, 1);
});
