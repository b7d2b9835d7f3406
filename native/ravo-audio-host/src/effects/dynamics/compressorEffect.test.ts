/*
 * Measures the compressor's gain from outside, by comparing the output with the input. Steady
 * tones check the threshold, ratio, knee and detector, and a jump in level checks the timing.
 */
import { expect, test } from "vitest";
import { decibels } from "../../dsp/testing/levels.ts";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { levelAt, soundOf, through, tone } from "../testing/sound.ts";

const RATE = 48000;

function reductionOf(params: Parameters<typeof descriptorOf<"compressor">>[1], levelDb: number, hz = 1000) {
  const compressor = createEffect(descriptorOf("compressor", params), RATE);
  const output = through(compressor, soundOf(RATE, tone(hz, RATE, 10 ** (levelDb / 20))));
  return { reduction: levelDb - decibels(levelAt(output.left, hz, RATE, RATE / 2)), meter: compressor.meter! };
}

// With ratio 4 the slope is 0.75, so 12 dB above the threshold gives 9. At the threshold a knee of
// 10 dB gives 0.75 * 5 ** 2 / 20 = 0.9375. A sine's power lies 3.01 dB below its peak, which
// leaves 0.75 * 8.99 = 6.74.
test.each([
  { what: "below the threshold", params: { kneeDb: 0 }, levelDb: -21, expected: 0 },
  { what: "above it, by the ratio", params: { kneeDb: 0 }, levelDb: -8, expected: 9 },
  { what: "at the highest ratio", params: { kneeDb: 0, ratio: 20 }, levelDb: 0, expected: 19 },
  { what: "in the middle of the knee", params: { kneeDb: 10 }, levelDb: -20, expected: 0.9375 },
  { what: "with make-up", params: { kneeDb: 0, makeupDb: 6 }, levelDb: -8, expected: 3 },
  {
    what: "by the power, 3 dB below the peak",
    params: { kneeDb: 0, detectorMode: "rms" },
    levelDb: -8,
    expected: 6.74,
  },
] as const)("turns a steady tone down $what", ({ params, levelDb, expected }) => {
  const { reduction, meter } = reductionOf({ thresholdDb: -20, ratio: 4, ...params }, levelDb);
  expect(reduction).toBeCloseTo(expected, 1);
  // The measured reduction is net of make-up, while the meter shows the reduction alone: 3 + 6 =
  // 9.
  expect(meter.gainReductionDb).toBeCloseTo(expected + ("makeupDb" in params ? 6 : 0), 1);
});

test("hears less of the lows", () => {
  const params = { thresholdDb: -30, ratio: 20, kneeDb: 0, sidechainHpfHz: 500 };
  // A one-pole high-pass at 500 Hz takes about 14 dB off 100 Hz but only 0.3 dB off 2000 Hz.
  expect(reductionOf(params, -6, 100).reduction).toBeLessThan(reductionOf(params, -6, 2000).reduction - 10);
});

test.each([
  [0.0002, 0.05],
  [0.01, 0.18],
  [0.1, 0.6],
])("comes to 63 %% of its reduction in %f s and loses as much in %f s", (attackSeconds, releaseSeconds) => {
  const params = { thresholdDb: -20, ratio: 20, kneeDb: 0, attackSeconds, releaseSeconds };
  const [loud, quiet] = [RATE / 2, 1.5 * RATE];
  // The sign changes with each frame, so the magnitude stays constant and the gain can be read
  // from any single frame without dividing by zero. The quiet parts, at -26 dB, lie below the
  // threshold and want no reduction.
  const input = soundOf(3 * RATE, (frame) => (frame % 2 ? 1 : -1) * (frame >= loud && frame < quiet ? 0.5 : 0.05));
  const output = through(createEffect(descriptorOf("compressor", params), RATE), input);
  const reductionAt = (frame: number) => -decibels(output.left[frame]! / input.left[frame]!);
  const full = reductionAt(quiet - 1);
  const attacked = input.left.findIndex((_, frame) => frame >= loud && reductionAt(frame) > full * (1 - 1 / Math.E));
  const released = input.left.findIndex((_, frame) => frame >= quiet && reductionAt(frame) < full / Math.E);
  // A precision of 0.5 allows a deviation of about 0.16. The shortest attack is only 9.6 frames,
  // so a single frame is already a tenth of it.
  expect((attacked - loud) / RATE / attackSeconds).toBeCloseTo(1, 0.5);
  expect((released - quiet) / RATE / releaseSeconds).toBeCloseTo(1, 1);
});
