/*
 * Feeds one sound to the track meter and to the full signal meter and expects exactly equal
 * numbers, so both must also round alike.
 */
import { expect, test } from "vitest";
import { soundOf, tone } from "../effects/testing/sound.ts";
import { createMixTrackMeter } from "./mixTrackMeter.ts";
import { createSignalMeter } from "./signalMeter.ts";
import { measured } from "./testing/sound.ts";

test("tells of a track what the whole evidence would", () => {
  const sound = soundOf(32000, tone(300, 32000), tone(5000, 32000));
  const { level, stereo, bands } = measured(createMixTrackMeter, sound, 32000);
  const { evidence } = measured(createSignalMeter, sound, 32000);
  expect(level).toEqual(evidence.level);
  // The evidence wraps each number in an object, while the track's reading holds it bare.
  expect(stereo).toEqual({
    balance: evidence.stereo.balance.value,
    correlation: evidence.stereo.correlation.value,
    width: evidence.stereo.width.value,
  });
  expect(bands).toEqual(evidence.frequencyBands.map(({ energy }) => energy.value));
  // There is nothing above half the sample rate.
  expect(bands.at(-1)).toBeNull();
});
