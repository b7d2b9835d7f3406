/*
 * Sends five tones through the level meter and checks that the reading is valid evidence with a
 * true peak from 0.4 dB below to 0.2 dB above the expected level.
 */
import { isLevelEvidence } from "@corvane/agent-contracts";
import { expect, test } from "vitest";
import { soundOf } from "../../effects/testing/sound.ts";
import { measured } from "../testing/sound.ts";
import { createLevelMeter } from "./levelMeter.ts";

// The true peak signals of EBU Tech 3341: tones whose highest points lie between the samples.
test.each([
  [0.5, 4, 0, -6],
  [0.5, 4, 45, -6],
  [0.5, 6, 60, -6],
  [0.5, 8, 67.5, -6],
  [1.41, 4, 45, 3],
])("a tone of %d with %d samples to a wave, from %d°, rises to %d dBTP", (amplitude, samples, phase, expected) => {
  const frames = 48000;
  const level = measured(
    createLevelMeter,
    soundOf(frames, (frame) => {
      // Without these fades over 2000 frames at both ends, the abrupt edges could overshoot
      // between samples and raise the peak.
      const fade = Math.min(1, frame / 2000, (frames - frame) / 2000);
      return fade * amplitude * Math.sin(2 * Math.PI * (frame / samples + phase / 360));
    }),
  );
  expect(isLevelEvidence(level)).toBe(true);
  expect(level.truePeak.value).toBeGreaterThan(expected - 0.4);
  expect(level.truePeak.value).toBeLessThan(expected + 0.2);
});
