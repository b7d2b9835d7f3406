/*
 * Runs sines through `SamplerMacros` and compares levels before and after, then checks the times
 * and gains it returns for single notes. Each knob is tried at its ends, and 0.5 is the neutral
 * middle of the tone knob.
 */
import { expect, test } from "vitest";
import { SamplerMacros } from "./samplerMacros.ts";
import { clickLevel, levelAt, RATE, sine } from "./testing/sound.ts";

/**
 * Works through the sound in place, 100 frames at a time. A further call with the same macros goes
 * on from the state the last one left.
 */
function through(macros: SamplerMacros, hz: number) {
  const left = Float32Array.from({ length: RATE / 2 }, (_, frame) => sine(hz, RATE, 0.25)(frame));
  const right = left.slice();
  for (let from = 0; from < left.length; from += 100) {
    macros.process(left, right, from, Math.min(left.length, from + 100));
  }
  return left;
}

test("neutral knobs leave every sound and every time as they are", () => {
  const macros = new SamplerMacros(RATE);
  expect(through(macros, 3000)).toEqual(
    Float32Array.from({ length: RATE / 2 }, (_, frame) => sine(3000, RATE, 0.25)(frame)),
  );
  expect([macros.attackMs(0), macros.attackMs(7), macros.releaseMs(1000), macros.velocityGain(0.3)]).toEqual([
    0, 7, 1000, 1,
  ]);
});

test("level and tone reach what they say, on their way without a click", () => {
  const macros = new SamplerMacros(RATE);
  macros.set("levelDb", -6, 10);
  macros.set("tone", 1, 10);
  const low = through(macros, 60);
  expect(clickLevel(low.subarray(10))).toBeLessThan(-75);
  // The untouched 60 Hz level serves as the reference at every pitch. At 15 kHz the tone knob adds
  // or takes 12 dB on top of the -6 dB: hence 6 and -18.
  const own = levelAt(60, through(new SamplerMacros(RATE), 60));
  expect(levelAt(60, low.subarray(2000)) - own).toBeCloseTo(-6, 1);
  expect(levelAt(15_000, through(macros, 15_000)) - own).toBeCloseTo(6, 0);
  macros.set("tone", 0, 0);
  expect(levelAt(15_000, through(macros, 15_000)) - own).toBeCloseTo(-18, 0);
  // An invalid level has to act as 0 dB.
  macros.set("levelDb", Number.NaN, 0);
  macros.set("tone", 0.5, 0);
  expect(levelAt(1000, through(macros, 1000)) - own).toBeCloseTo(0, 3);
});

test("attack, release and dynamics turn a note's own values towards the ends of their knobs", () => {
  const macros = new SamplerMacros(RATE);
  const times = (knob: number) => {
    macros.set("attack", knob, 0);
    macros.set("release", knob, 0);
    return [macros.attackMs(20), macros.releaseMs(400)].map(Math.round);
  };
  expect(times(0)).toEqual([1, 1]);
  // A quarter turn lies at the geometric mean of the end and the note's own time: √(1 × 20) ≈ 4
  // and √(1 × 400) = 20.
  expect(times(0.25)).toEqual([4, 20]);
  expect(times(0.75)).toEqual([316, 2000]);
  expect(times(1)).toEqual([5000, 10_000]);
  macros.set("dynamics", 0, 0);
  expect(macros.velocityGain(0.5)).toBeCloseTo(0.25);
  macros.set("dynamics", 1, 0);
  expect(macros.velocityGain(0.5)).toBeCloseTo(2);
  // Silence stays silent and full velocity keeps its gain, even where softer notes are raised.
  expect([macros.velocityGain(0), macros.velocityGain(1)]).toEqual([0, 1]);
});
