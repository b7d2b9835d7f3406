/*
 * Checks the echoes of the delay by their frames, their levels and their pitch. Clicks show when
 * and on which side echoes come back, tone bursts show what the feedback loop does to lows and
 * highs, and a steady tone shows how a change of time sounds. The last test keeps moving the time
 * at high feedback to see that the loop doesn't build up.
 */
import { expect, test } from "vitest";
import { decibels, peakOf, rmsOf } from "../../dsp/testing/levels.ts";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { levelAt, noise, soundOf, through, tone } from "../testing/sound.ts";

const RATE = 48000;

/** The frames at which a click comes back. */
function echoesOf(params: Parameters<typeof descriptorOf<"delay">>[1], sampleRate = RATE) {
  const delay = createEffect(descriptorOf("delay", { wet: 1, ...params }), sampleRate);
  const { left, right } = through(
    delay,
    soundOf(sampleRate, (frame) => (frame === 0 ? 1 : 0)),
  );
  // An echo begins where the frame before is exactly 0 or doesn't exist. Damping smears the later
  // echoes over several frames, but only the first of these counts, provided that the smear has
  // died down to 0 before the next echo.
  const begins = (sound: Float32Array) => [...sound.keys()].filter((at) => sound[at]! > 0.001 && !sound[at - 1]);
  return { left: begins(left), right: begins(right) };
}

test("repeats to the frame at every rate", () => {
  for (const sampleRate of [44100, 48000, 88200, 96000]) {
    const frames = Math.round(0.1 * sampleRate);
    const echoes = echoesOf({ timeSeconds: 0.1, feedback: 0.6, dampingHz: 10000 }, sampleRate);
    expect(echoes.left.slice(0, 4)).toEqual([1, 2, 3, 4].map((echo) => echo * frames));
  }
});

test("changes sides in ping-pong, and moves only what is heard on the right by the offset", () => {
  const [left, right] = [
    [4800, 14400],
    [9600, 19200],
  ];
  expect(echoesOf({ timeSeconds: 0.1, feedback: 0.6, mode: "pingPong" })).toMatchObject({ left, right });
  // 10 ms are 480 frames. Were the offset part of the feedback, the second echo on the right would
  // have it twice and come at 20160 instead of 19680.
  const later = right.map((frame) => frame + 480);
  expect(echoesOf({ timeSeconds: 0.1, feedback: 0.6, mode: "pingPong", stereoOffsetMs: 10 }).right).toEqual(later);
});

test("each echo keeps as much of the one before as the feedback says, and loses highs", () => {
  const delay = createEffect(descriptorOf("delay", { wet: 1, timeSeconds: 0.2, feedback: 0.7, dampingHz: 2000 }), RATE);
  const burst = (frame: number) => (frame < 4800 ? Math.sin((Math.PI * frame) / 4800) ** 2 : 0);
  const [low, high] = [tone(300, RATE, 0.3), tone(6000, RATE, 0.3)];
  const { left } = through(
    delay,
    soundOf(RATE, (frame) => burst(frame) * (low(frame) + high(frame))),
  );
  const fallOf = (hz: number, echo: number) => {
    const levels = [echo, echo + 1].map((at) => levelAt(left, hz, RATE, at * 9600, at * 9600 + 4800));
    return decibels(levels[1]! / levels[0]!);
  };
  // The second argument counts decimal digits, so 0.5 allows a difference of 10 ** -0.5 / 2, about
  // 0.16 dB.
  expect(fallOf(300, 1)).toBeCloseTo(decibels(0.7), 0.5);
  expect(fallOf(300, 3)).toBeCloseTo(decibels(0.7), 0.5);
  expect(fallOf(6000, 1)).toBeLessThan(decibels(0.7) - 8);
});

test("keeps time with a slow song, where a whole note lasts longer than two seconds", () => {
  const descriptor = { ...descriptorOf("delay", { wet: 1, feedback: 0 }), timeSeconds: 12 };
  const delay = createEffect(descriptor, 8000);
  const { left } = through(
    delay,
    soundOf(13 * 8000, (frame) => (frame === 100 ? 1 : 0)),
  );
  // Looking for exactly 1 works because the first echo is neither damped nor scaled, and a delay
  // in whole frames needs no interpolation.
  expect(left.indexOf(1)).toBe(100 + 12 * 8000);
});

test("a new time fades in at the same pitch, but bends it on tape", () => {
  const from = { wet: 1, feedback: 0, timeSeconds: 0.5 };
  const shareAt440 = (timeMode: "digital" | "tape") => {
    const delay = createEffect(descriptorOf("delay", { ...from, timeMode }), RATE);
    const { left } = through(delay, soundOf(3 * RATE, tone(440, RATE)), (frame) => {
      if (frame === 750 * 128) delay.configure(descriptorOf("delay", { ...from, timeMode, timeSeconds: 0.3 }));
    });
    // Tape has to go from 24000 to 14400 frames and runs at double speed for the first 6720, so
    // this stretch holds 880 Hz instead of 440. A digital fade of 20 ms, which is 960 frames, is
    // over by then.
    const [start, end] = [2 * RATE + 1500, 2 * RATE + 5000];
    expect(levelAt(left, 440, RATE, 2.8 * RATE)).toBeCloseTo(0.5, 2);
    return levelAt(left, 440, RATE, start, end) / (Math.SQRT2 * rmsOf(left, start, end));
  };
  expect(shareAt440("digital")).toBeGreaterThan(0.95);
  expect(shareAt440("tape")).toBeLessThan(0.5);
});

test("stays within bounds at the highest feedback while its time keeps changing", () => {
  const delay = createEffect(descriptorOf("delay", { wet: 1, feedback: 0.95, timeMode: "tape" }), RATE);
  const random = noise();
  const { left } = through(
    delay,
    soundOf(4 * RATE, () => 0.1 * random()),
    (frame) => {
      const timeSeconds = 0.02 + 0.4 * Math.abs(Math.sin(frame));
      if (frame % 6400 === 0)
        delay.configure(descriptorOf("delay", { wet: 1, feedback: 0.95, timeMode: "tape", timeSeconds }));
    },
  );
  // A steady 0.1 going round at 0.95 would add up to 0.1 / (1 - 0.95) = 2.
  expect(peakOf(left)).toBeLessThan(2);
});
