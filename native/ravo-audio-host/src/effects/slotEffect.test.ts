/*
 * Runs effects over made-up sounds and checks what comes out, by peaks, loudness or bit for bit.
 * One group of tests goes through a list of busy settings and asks of each the same behaviour in
 * time: division into stretches, rest, broken samples and latency. Others cover the blend of wet
 * and dry, the end of tails, and changes in a sounding chain, where a steep highpass makes clicks
 * measurable. The presets are checked last, for a change that is heard but stays within bounds.
 */
import type { EffectDescriptor } from "@corvane/agent/audioEngine";
import { EFFECT_PRESET_CATALOG, TRACK_EFFECT_KINDS, type TrackEffectParams } from "@corvane/sound-catalog";
import { describe, expect, test } from "vitest";
import { decibels, peakOf, rmsOf } from "../dsp/testing/levels.ts";
import { createEffect } from "./createEffect.ts";
import type { EffectKind } from "./effectKind.ts";
import { descriptorOf } from "./testing/descriptorOf.ts";
import { noise, type Sound, soundOf, through, tone } from "./testing/sound.ts";

const RATE = 48000;

/** Each kind with something to do, and short enough to come to rest soon. */
const busy: EffectDescriptor[] = [
  descriptorOf("filter", { cutoffHz: 1000, mix: 0.8 }),
  descriptorOf("eq", { lowDb: 12, highDb: -6 }),
  descriptorOf("compressor", { thresholdDb: -40 }),
  descriptorOf("distortion", { wet: 0.5, amount: 0.5, curve: 3 }),
  descriptorOf("distortion", { wet: 0.5, amount: 0.5, quality: 1 }),
  descriptorOf("limiter", { thresholdDb: -20 }),
  descriptorOf("limiter", { thresholdDb: -20, mode: 1 }),
  descriptorOf("chorus", { wet: 0.5, feedback: 0.5 }),
  descriptorOf("delay", { wet: 0.5, timeSeconds: 0.05 }),
  descriptorOf("reverb", { wet: 0.5, decaySeconds: 0.3 }),
];

describe.each(busy)("$kind", (descriptor) => {
  const random = noise();
  // A quarter of a second of noise, 12000 frames, and then silence up to three seconds, so that
  // the tail has time to end.
  const burst = soundOf(3 * RATE, (frame) => (frame < RATE / 4 ? 0.5 * random() : 0));

  test("sounds the same however the time is divided", () => {
    const random = noise(5);
    // An effect writes over its input, so the burst that these tests share is copied first.
    const output = { left: burst.left.slice(), right: burst.right.slice() };
    const effect = createEffect(descriptor, RATE);
    for (let from = 0; from < RATE; ) {
      // At least one frame, so that the loop moves on. The last stretch may go past RATE, which
      // the three-second sound has room for; only the frames before RATE are compared.
      const to = from + 1 + Math.floor(Math.abs(random()) * 300);
      effect.process(output.left, output.right, from, to);
      from = to;
    }
    const whole = through(createEffect(descriptor, RATE), burst);
    expect(peakOf(difference(whole, output).left, 0, RATE)).toBeLessThan(1e-6);
  });

  test("comes to rest after its sound, in complete silence, and can start again", () => {
    const effect = createEffect(descriptor, RATE);
    const first = through(effect, burst);
    expect(effect.isRinging).toBe(false);
    // Exactly 0 and not merely quiet: once latency and tail have passed in silence, the path
    // clears itself and leaves the silent input as it is.
    expect(peakOf(first.left, 2.5 * RATE)).toBe(0);
    effect.clear();
    expect(peakOf(through(effect, burst).left)).toBeCloseTo(peakOf(first.left), 1);
  });

  test("gets over samples that are no numbers", () => {
    const broken = { left: burst.left.slice(), right: burst.right.slice() };
    // The path sets such samples to 0 before its core or dry delay gets them. Otherwise feedback
    // could keep them going round for ever.
    broken.left[1000] = Number.NaN;
    broken.right[5000] = Number.POSITIVE_INFINITY;
    expect(through(createEffect(descriptor, RATE), broken).left.every(Number.isFinite)).toBe(true);
  });

  test("switched off, it lets the sound through as late as when it is on", () => {
    const effect = createEffect({ ...descriptor, enabled: false }, RATE);
    const late = effect.latencyFrames;
    expect(late).toBe(createEffect(descriptor, RATE).latencyFrames);
    const { left } = through(effect, burst);
    // Equal to the bit. If the latency were 240 frames, output frame 240 would have to be input
    // frame 0.
    expect(left.subarray(late, RATE)).toEqual(burst.left.subarray(0, RATE - late));
  });
});

test.each(["distortion", "chorus", "delay", "reverb"] as const)("a %s without any wet sound changes no bit", (kind) => {
  const input = soundOf(RATE, noise());
  // A wet share that is 0 and doesn't move makes the blend return early, so the dry samples aren't
  // even multiplied by 1.
  expect(through(createEffect(descriptorOf(kind, { wet: 0 }), RATE), input)).toEqual(input);
});

test("on a shared bus there is only the wet sound, whatever the effect's own level", () => {
  const click = soundOf(RATE, (frame) => (frame === 0 ? 1 : 0));
  const delay = createEffect(descriptorOf("delay", { wet: 0.2, timeSeconds: 0.1, feedback: 0 }), RATE, "bus");
  const { left } = through(delay, click);
  expect(left[0]).toBe(0);
  // The delay of 0.1 s is 4800 frames. The click arrives at its full height and not at 0.2,
  // because a bus takes a wet share of 1 whatever the descriptor says.
  expect(left[4800]).toBe(1);
  delay.configure(descriptorOf("delay", { enabled: false }));
  // Switched off, a bus gives silence where an insert would pass the dry sound. The first half
  // second is left out of the measurement.
  expect(peakOf(through(delay, soundOf(RATE, tone(100, RATE))).left, RATE / 2)).toBe(0);
});

test.each(["chorus", "delay"] as const)("the last echo of a %s is whole, wherever its sound ends", (kind) => {
  const descriptor = descriptorOf(kind, { wet: 1, feedback: 0 });
  // After a quarter of a turn, the chorus delays its sound the most.
  for (const end of [8000, 8040, 8080, 8120]) {
    // The four ends fall 64, 104, 16 and 56 frames into a stretch of 128, so the tail runs out at
    // different places within one.
    const sound = (frame: number) => (frame < end ? 0.5 : 0);
    const alone = through(
      createEffect(descriptor, RATE),
      soundOf(RATE, sound, () => 0),
    );
    // The 0.1 on the right keeps the input from ever counting as silent, so this effect is never
    // cleared. The one above is cleared after its tail, and would lose the end of its echo if the
    // tail were given too short.
    const beside = through(
      createEffect(descriptor, RATE),
      soundOf(RATE, sound, () => 0.1),
    );
    expect(alone.left).toEqual(beside.left);
  }
});

test("settings that move in the silence neither cut a tail short nor keep it for ever", () => {
  const reverb = createEffect(descriptorOf("reverb", { wet: 1, decaySeconds: 8 }), RATE);
  const input = soundOf(6 * RATE, (frame) => (frame < RATE ? tone(220, RATE)(frame) : 0));
  const { left } = through(reverb, input, (frame) => {
    // This comes again at every later callback. A path counts its silence anew only if the tail
    // got shorter, so repeating the same settings doesn't put off its rest.
    if (frame >= 2 * RATE) reverb.configure(descriptorOf("reverb", { wet: 1, decaySeconds: 1 }));
  });
  // From 50 to 100 ms after the change, the old reverberation must still be there.
  expect(peakOf(left, 2 * RATE + 2400, 2 * RATE + 4800)).toBeGreaterThan(0.01);
  expect(reverb.isRinging).toBe(false);
});

interface Change<Kind extends EffectKind = EffectKind> {
  kind: Kind;
  from: Partial<TrackEffectParams[Kind]>;
  to: Partial<TrackEffectParams[Kind]>;
}

/**
 * The type parameter checks that both settings fit the kind. The cast then lets rows of different
 * kinds share one table.
 */
const change = <Kind extends EffectKind>(kind: Kind, from: Change<Kind>["from"], to: Change<Kind>["to"]) =>
  ({ kind, from, to }) as Change;

test.each([
  change("filter", { cutoffHz: 20000 }, { cutoffHz: 100 }),
  change("filter", { cutoffHz: 300 }, { cutoffHz: 300, mode: "highpass", slopeDbOct: 24 }),
  change("filter", { cutoffHz: 100, q: 12, enabled: false }, { cutoffHz: 100, q: 12 }),
  change("eq", { lowDb: -12, midDb: 6 }, { lowDb: 6, highDb: -24 }),
  change("compressor", { thresholdDb: 0 }, { thresholdDb: -40, ratio: 20, makeupDb: 12 }),
  change("compressor", { thresholdDb: -40 }, { thresholdDb: -40, detectorMode: "rms" }),
  change("distortion", { wet: 1, amount: 0 }, { wet: 1, amount: 0.3, outputDb: -12 }),
  change("distortion", { wet: 1, amount: 0 }, { wet: 1, amount: 0, curve: 1, quality: 1 }),
  change("distortion", { wet: 1, amount: 0, quality: 1 }, { wet: 0 }),
  change("limiter", { thresholdDb: 0 }, { thresholdDb: -20 }),
  change("limiter", { thresholdDb: -10 }, { thresholdDb: -10, mode: 1 }),
  change("limiter", { thresholdDb: -10, mode: 1 }, { thresholdDb: -10, mode: 1, lookaheadMs: 5 }),
  change("chorus", { wet: 1 }, { wet: 1, delayTimeMs: 15, depth: 1, feedback: 0.8, voices: 3 }),
  change("chorus", { wet: 1 }, { wet: 0 }),
  change("delay", { wet: 1, timeSeconds: 0.1 }, { wet: 1, timeSeconds: 0.333, mode: "pingPong", stereoOffsetMs: 70 }),
  change("delay", { wet: 1, timeMode: "tape" }, { wet: 1, timeMode: "tape", timeSeconds: 0.1 }),
  change("delay", { wet: 1 }, { wet: 1, enabled: false }),
  change("delay", { wet: 1, enabled: false }, { wet: 1 }),
  change("reverb", { wet: 1 }, { wet: 1, size: 0.5, preDelayMs: 100, decaySeconds: 10, width: 2, dampingHz: 500 }),
])("a $kind goes from $from to $to without a click", ({ kind, from, to }) => {
  const effect = createEffect(descriptorOf(kind, from), RATE);
  // Frame 48128, a little over a second in. It is a multiple of 128 because the callback below
  // compares for equality. It lies 128 frames into the tone's period of 480, just past the
  // quarter, where a jump would be large.
  const changedAt = 376 * 128;
  const output = through(effect, soundOf(2 * RATE, tone(100, RATE)), (frame) => {
    if (frame === changedAt) effect.configure(descriptorOf(kind, to));
  });
  // -60 dB is a thousandth of full scale. Measuring starts shortly before the change, long after
  // the start of the tone.
  expect(clicksDb(output, changedAt - 100)).toBeLessThan(-60);
});

test("a delay that joins a sounding chain makes no click of the moment when it came", () => {
  const delay = createEffect(descriptorOf("delay", { wet: 0.5, timeSeconds: 0.1 }), RATE);
  // The tone below begins 120 frames into its period of 480, at its crest. Without the fade of the
  // delay's input, that step would come back as a click in the echo 4800 frames later.
  delay.fadeIn();
  expect(
    clicksDb(
      through(
        delay,
        soundOf(RATE, (frame) => tone(100, RATE)(frame + 120)),
      ),
      300,
    ),
  ).toBeLessThan(-60);
});

test("an effect joins and leaves a sounding chain without a click, though it delays the sound", () => {
  const limiter = createEffect(descriptorOf("limiter", { thresholdDb: -20, mode: 1 }), RATE);
  limiter.fadeIn();
  const input = soundOf(RATE, tone(100, RATE));
  const output = through(limiter, input, (frame) => {
    if (frame === 128 * 200) limiter.fadeOut();
  });
  expect(clicksDb(output, 300)).toBeLessThan(-60);
  // A threshold of -20 dB is a level of 0.1.
  expect(peakOf(output.left, 10000, 20000)).toBeCloseTo(0.1, 3);
  expect(limiter.isGone).toBe(true);
  // Warming up and fading over take about 10 ms each, so the effect that left at frame 25600 is
  // gone long before 30000. From there on the input passes unchanged and without the limiter's
  // latency.
  expect(output.left.subarray(30000)).toEqual(input.left.subarray(30000));
});

/** What a low tone leaves above 3 kHz. */
function clicksDb(sound: Sound, from: number): number {
  // The test tone of 100 Hz lies almost five octaves below 3000 Hz. At 24 dB per octave it falls
  // by over 100 dB, so that what remains is the clicks.
  const highpass = createEffect(descriptorOf("filter", { mode: "highpass", cutoffHz: 3000, slopeDbOct: 24 }), RATE);
  const { left, right } = through(highpass, sound);
  // The whole sound was filtered, but the peak is taken only from the given frame, which leaves
  // out the filter's own response to the start.
  return decibels(Math.max(peakOf(left, from), peakOf(right, from)));
}

const presets = TRACK_EFFECT_KINDS.flatMap((kind) =>
  Object.entries(EFFECT_PRESET_CATALOG[kind]).map(([name, params]) => ({ kind, name, params })),
);

test.each(presets.filter(({ name }) => name !== "Flat"))("the $kind preset $name is heard", ({ kind, params }) => {
  const random = noise();
  // Struck notes, loud enough for every threshold.
  const input = soundOf(2 * RATE, (frame) => {
    // A note is struck every half second and has fallen to exp(-4), about 0.02, when the next one
    // comes.
    const fall = Math.exp(-(frame % 24000) / 6000);
    return fall * (0.6 * tone(110, RATE)(frame) + 0.6 * tone(440, RATE)(frame) + 0.3 * random());
  });
  const output = through(createEffect(descriptorOf(kind, params), RATE), input);
  expect(output.left.every(Number.isFinite)).toBe(true);
  expect(peakOf(output.left)).toBeLessThan(2);
  // The loudness may change by a factor of about 2.5 either way.
  expect(Math.abs(decibels(rmsOf(output.left) / rmsOf(input.left)))).toBeLessThan(8);
  // The difference must exceed a hundredth of the input's level. A preset that changed nothing
  // would leave no difference and fail here.
  expect(decibels(rmsOf(difference(output, input).left) / rmsOf(input.left))).toBeGreaterThan(-40);
});

function difference(one: Sound, other: Sound): Sound {
  return {
    left: one.left.map((sample, frame) => sample - other.left[frame]!),
    right: one.right.map((sample, frame) => sample - other.right[frame]!),
  };
}
