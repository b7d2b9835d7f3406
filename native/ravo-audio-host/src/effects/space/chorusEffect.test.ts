/*
 * Checks the chorus by what it does to sound. The first three tests send single clicks through
 * delaysOf, which turns the peaks that come back into delays in ms, so that swing, rate, phase and
 * number of voices can be read off as times. The last one sends noise and measures its level.
 */
import { expect, test } from "vitest";
import { decibels, rmsOf } from "../../dsp/testing/levels.ts";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { noise, soundOf, through } from "../testing/sound.ts";

const RATE = 48000;
/**
 * This is 33.3 ms, longer than the longest delay of 28 ms, so the voices of a click come back
 * before the next click.
 */
const CLICK_FRAMES = 1600;

/** The delays in ms that a row of clicks comes back with, one list for each click. */
function delaysOf(params: Parameters<typeof descriptorOf<"chorus">>[1], seconds: number) {
  const chorus = createEffect(descriptorOf("chorus", { wet: 1, ...params }), RATE);
  const sound = through(
    chorus,
    soundOf(seconds * RATE, (frame) => (frame % CLICK_FRAMES === 0 ? 1 : 0)),
  );
  const of = (channel: Float32Array) =>
    Array.from({ length: Math.floor(channel.length / CLICK_FRAMES) }, (_, click) => {
      const answer = channel.subarray(click * CLICK_FRAMES, (click + 1) * CLICK_FRAMES);
      // A voice between two frames shows up as two equal neighbours; `>=` on one side and `>` on
      // the other count them once.
      return [...answer.keys()]
        .filter((at) => answer[at]! > 0.15 && answer[at]! >= answer[at - 1]! && answer[at]! > answer[at + 1]!)
        .map((at) => (at * 1000) / RATE);
    });
  return { left: of(sound.left), right: of(sound.right) };
}

test.each([
  { depth: 0.5, delayTimeMs: 10, least: 6, most: 14 },
  { depth: 1, delayTimeMs: 20, least: 12, most: 28 },
  // There is nothing before the sound itself.
  { depth: 0.65, delayTimeMs: 2.5, least: 0, most: 5 },
])("swings from $least to $most ms at depth $depth around $delayTimeMs ms", ({ depth, delayTimeMs, least, most }) => {
  const delays = delaysOf({ depth, delayTimeMs, frequencyHz: 0.9 }, 4).left.flat();
  // With a delay of 2.5 ms, or 120 frames, the swing is cut to 117 frames, which leaves 3 to 237
  // frames, or 0.06 to 4.94 ms: within the tolerance of 0 and 5.
  expect(Math.abs(Math.min(...delays) - least)).toBeLessThan(0.15);
  expect(Math.abs(Math.max(...delays) - most)).toBeLessThan(0.15);
});

test("comes round at its rate, with the right a part of a turn ahead", () => {
  const delays = delaysOf({ depth: 0.5, delayTimeMs: 10, frequencyHz: 0.5, stereoPhaseDeg: 90 }, 5);
  const [left, right] = [delays.left, delays.right].map((clicks) => clicks.map((voices) => Math.max(...voices)));
  // A turn takes 2 s, which is 60 clicks, and the two voices are half of it apart.
  for (let click = 1; click < 60; click++) {
    expect(Math.abs(left![click + 30]! - left![click]!), `click ${click}`).toBeLessThan(0.1);
    expect(Math.abs(left![click + 15]! - right![click]!), `click ${click}`).toBeLessThan(0.1);
  }
  expect(Math.max(...left!.slice(1)) - Math.min(...left!.slice(1))).toBeGreaterThan(3.8);
});

test("has two or three voices", () => {
  for (const voices of [2, 3]) {
    expect(delaysOf({ depth: 0.5, delayTimeMs: 10, voices }, 1).left[5]).toHaveLength(voices);
  }
});

test("stays about as loud whatever comes back", () => {
  for (const feedback of [-0.95, 0, 0.7, 0.95]) {
    const random = noise();
    const chorus = createEffect(descriptorOf("chorus", { wet: 1, feedback }), RATE);
    const { left } = through(chorus, soundOf(2 * RATE, random));
    // Noise spread evenly from -1 to 1 has a level of 1 / √3, so the factor makes that 0 dB.
    expect(Math.abs(decibels(rmsOf(left, RATE) * Math.sqrt(3))), `feedback ${feedback}`).toBeLessThan(7);
  }
});
