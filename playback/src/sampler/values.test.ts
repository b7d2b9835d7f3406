/*
 * Checks the sampler's pure conversions with numbers worked out by hand: asset ids, loudness,
 * envelopes, filters, modulation and knob values. No host, page or library is started. The gain
 * model is passed in each time, so the results don't hang on the setting of the build.
 */
import { expect, it } from "vitest";
import { macroToSeconds, planNoteVelocity, sidecarSampleAssetId } from "./index.ts";
import { sampleEnvelope, sampleFilter, sampleModulation } from "./sound/sampleEnvelope.ts";
import { computeSampleVoiceGain, dynamicsGain, resonanceGain } from "./sound/voiceGain.ts";

it("names each file that a preset plays", () => {
  expect(sidecarSampleAssetId("GrandPiano", "GrandPiano:default", "sample-0:main")).toBe(
    "GrandPiano_GrandPiano_default_sample-0_main_14qdbvz12wiozd",
  );
  // The id is cut to 128 characters, 113 of the name, an underscore and 14 of a hash. The hash
  // still tells apart two files whose names are cut alike.
  const long = sidecarSampleAssetId("x".repeat(200), "", "", "/one.wav");
  expect(long).toMatch(/^x{113}_[0-9a-z]{14}$/);
  expect(long).not.toBe(sidecarSampleAssetId("x".repeat(200), "", "", "/other.wav"));
  expect(sidecarSampleAssetId("", "§", "")).toMatch(/^sample_/);
});

it("makes a note as loud as its velocity, its sample and the track's dynamics say", () => {
  const half = { velocity: 0.5, sampleGain: 0.8 };
  expect(computeSampleVoiceGain(half, "legacy")).toBeCloseTo(0.4);
  // Half velocity is about 120 centibels down, a gain of 0.25, times 0.8.
  expect(computeSampleVoiceGain(half, "sf2-fluid-compat")).toBeCloseTo(0.2);
  const quieter = { velocity: 1, sampleGain: 1, initialAttenuationCb: 100 };
  expect(computeSampleVoiceGain(quieter, "legacy")).toBeCloseTo(10 ** -0.5);
  // Only 0.4 of the 100 centibels count, and 40 of them are a factor of 10 ** -0.2.
  expect(computeSampleVoiceGain(quieter, "sf2-fluid-compat")).toBeCloseTo(10 ** -0.2);
  expect(computeSampleVoiceGain({ velocity: 0, sampleGain: 1 }, "sf2-fluid-compat")).toBeLessThan(1e-4);
  // The exponents are 2, 0 and -1: 0.25 squared, unchanged, and inverted.
  expect([0, 0.5, 1].map((dynamics) => dynamicsGain(0.25, dynamics))).toEqual([0.0625, 1, 4]);
  // Where the velocity counts for half or for nothing, the knob does too.
  expect([0.5, 0].map((share) => dynamicsGain(0.25, 1, share))).toEqual([2, 1]);
});

it("plays a sample as much louder, and soft notes as little softer, as its bank says", () => {
  const louder = { velocity: 1, sampleGain: 1, initialAttenuationCb: -100 };
  expect(computeSampleVoiceGain(louder, "sf2-fluid-compat")).toBeCloseTo(10 ** 0.2);
  const soft = { velocity: 0.1, sampleGain: 1, velocityDepthCb: 480 };
  // A velocity of 0.1 is 400 centibels down. A depth of 480 is half of the full 960, which leaves
  // 200, a gain of 0.1.
  expect(computeSampleVoiceGain(soft, "sf2-fluid-compat")).toBeCloseTo(0.1);
  expect(resonanceGain(20)).toBeCloseTo(10 ** -0.5);
});

it("reads a sample's envelope and filter", () => {
  expect(sampleEnvelope()).toEqual({ delayMs: 0, attackMs: 2, holdMs: 0, decayMs: 0, sustain: 1, releaseMs: 1000 });
  // The release comes to less than a millisecond and is raised to the shortest allowed.
  expect(sampleEnvelope({ volEnvAttack: 1200, volEnvRelease: -12_000, volEnvSustain: 200 })).toMatchObject({
    attackMs: 2000,
    releaseMs: 5,
    sustain: 0.1,
  });
  // The bank means the time of a fall by 100 dB, the host that until the sustain is reached, or until -60 dB.
  const long = { volEnvDecay: 1200, volEnvRelease: 1200 };
  expect(sampleEnvelope({ ...long, volEnvSustain: 90 })).toMatchObject({ decayMs: 180, releaseMs: 1200 });
  // The fall counts only as far as 600 centibels, 0.6 of 2 seconds, and a sustain from 960 on is
  // silence.
  expect(sampleEnvelope({ ...long, volEnvSustain: 1000 })).toMatchObject({ decayMs: 1200, sustain: 0 });
  expect(sampleFilter({ filterCutoffHz: 5 })).toEqual({ enabled: true, frequencyHz: 20, q: 1 });
  expect(sampleFilter({ filterQDb: 3 })).toEqual({ enabled: false, frequencyHz: 0, q: 3 });
});

it("reads what moves a sample's pitch and filter", () => {
  expect(sampleModulation({ filterCutoffHz: 500, modEnvDecay: 1200 })).toBeUndefined();
  expect(sampleModulation({ modEnvToFilter: 2400, modEnvDecay: 1200, modEnvSustain: 250 })).toEqual({
    envelope: {
      delayMs: 0,
      attackMs: 0,
      holdMs: 0,
      decayMs: 2000,
      sustain: 0.75,
      releaseMs: 0,
      pitchCents: 0,
      filterCents: 2400,
    },
  });
  // A delay of 0 timecents is given and means a second; the vibrato's is absent and means none.
  const lfos = { modLfoToFilter: 100, modLfoDelay: 0, modLfoFrequency: 0, vibLfoToPitch: 10, vibLfoFrequency: -1200 };
  expect(sampleModulation(lfos)).toEqual({
    lfos: [
      { delayMs: 1000, rateHz: 8.176, pitchCents: 0, filterCents: 100 },
      { delayMs: 0, rateHz: 4.088, pitchCents: 10, filterCents: 0 },
    ],
  });
});

it("turns knobs and notes into values", () => {
  // Equal steps of the knob multiply the time by ten, and a knob that isn't a number gives 0.1.
  const times = [0, 0.25, 0.5, 0.75, 1, Number.NaN].map((macro) => macroToSeconds(macro, 0.1, 0.001, 10));
  expect(times.map((time) => Number(time.toFixed(6)))).toEqual([0.001, 0.01, 0.1, 1, 10, 0.1]);
  // Velocities are rounded and held to 127, and a note without one gets 100.
  expect([{}, { velocity: 63.5 }, { velocity: 200 }].map(planNoteVelocity)).toEqual([100, 64, 127]);
});
