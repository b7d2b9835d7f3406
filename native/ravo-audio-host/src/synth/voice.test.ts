/*
 * Plays single notes through a real track and voice pool and judges them by the sound that comes
 * out, not by the voice's inner state. Patches are built by laying changes over the default sound,
 * then `play` renders them block by block. The buffers are then measured for pitch, spectrum, peak
 * level or stereo place. Times in milliseconds turn into frames by a factor of 48, which relies on
 * the 48 kHz that `play` uses by default.
 */
import type { SynthPatchWire } from "@corvane/agent/audioEngine";
import { SYNTH_FACTORY_PRESET_CATALOG, type SynthPatchUpdate } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { decibels, peakOf } from "../dsp/testing/levels.ts";
import { BLOCK_FRAMES } from "../engine/parts.ts";
import { CURATED_BUFFER_IDS, engineForm, patchWith } from "./testing/patches.ts";
import { difference, frequencyOf, placeOf, play, recording } from "./testing/sound.ts";
import { frequencyNear, spectrumOf } from "./testing/spectrum.ts";

/**
 * No attack and full sustain hold the tone at one level, so the measurements aren't coloured by
 * the envelope. Changes are merged in order, so a test can lay its own envelope over this one.
 */
const FULL: SynthPatchUpdate = { oscA: { level: 1 }, masterLevel: 1, amp: { envelope: { attackMs: 0, sustain: 1 } } };
const SAW: SynthPatchUpdate = { oscA: { source: { mode: "synth", waveformPosition: 2 } } };

test.each([44100, 48000])("every key is in tune at %i Hz", (sampleRate) => {
  for (let pitchMidi = 0; pitchMidi < 128; pitchMidi++) {
    // Low keys need more time, since `frequencyNear` compares two halves and each must hold enough
    // cycles to tell partials apart. Key 0, at about 8.2 Hz, gets some 12 cycles in 1.5 s, thus 6
    // per half.
    const { left } = play(patchWith(FULL, SAW), { pitchMidi, seconds: pitchMidi < 40 ? 1.5 : 0.25, sampleRate });
    const heard = frequencyNear(left, frequencyOf(pitchMidi), sampleRate);
    expect(Math.abs(1200 * Math.log2(heard / frequencyOf(pitchMidi)))).toBeLessThan(0.1);
  }
});

test.each([44100, 48000])("a high saw holds nothing but its partials at %i Hz", (sampleRate) => {
  for (const pitchMidi of [84, 93, 100, 103, 107, 110, 115, 120]) {
    const { left } = play(patchWith(FULL, SAW), { pitchMidi, seconds: 0.7, sampleRate });
    const spectrum = spectrumOf(left);
    // In bins. The spectrum holds half the transform's size, hence the 2: at 48 kHz, 0.7 s gives
    // 16384 bins, and key 84 (1046.5 Hz) falls near bin 714.
    const fundamental = (frequencyOf(pitchMidi) * 2 * spectrum.length) / sampleRate;
    let partials = 0;
    let others = 0;
    for (let bin = 20; bin < (15000 * 2 * spectrum.length) / sampleRate; bin++) {
      // At least 1, so that bins far below the fundamental count as stray sound and not as a
      // partial at 0 Hz. The window spreads a partial over about four bins to each side, which the
      // limit of 5 leaves room for.
      const distance = Math.abs(bin - Math.max(1, Math.round(bin / fundamental)) * fundamental);
      if (distance < 5) partials = Math.max(partials, spectrum[bin]);
      else others = Math.max(others, spectrum[bin]);
    }
    expect(decibels(others / partials)).toBeLessThan(-80);
  }
});

test("what can be heard of the noise is as loud at every rate", () => {
  const patch = patchWith(FULL, { oscA: { enabled: false }, noise: { enabled: true, level: 1 } });
  const heard = [48000, 96000].map((sampleRate) => {
    const spectrum = spectrumOf(play(patch, { seconds: 1.5, sampleRate }).left);
    // Adds up the power below 20 kHz. The transform has 65536 frames at 48 kHz and 131072 at 96
    // kHz, so bins are equally wide and both sums cover the same number of them.
    return Math.hypot(...spectrum.subarray(0, (20000 * 2 * spectrum.length) / sampleRate));
  });
  expect(decibels(heard[1] / heard[0])).toBeCloseTo(0, 0);
});

test("the amplitude follows its envelope to a block", () => {
  const envelope = { delayMs: 50, attackMs: 100, decayMs: 200, sustain: 0.5, releaseMs: 150 };
  const sound = play(patchWith(FULL, { amp: { envelope } }), { pitchMidi: 108, seconds: 0.8, releaseAt: 0.6 });
  // The note is high, with a cycle of about 11.5 frames, so that even a short window catches a
  // crest.
  const levelAt = (ms: number) => peakOf(sound.left, ms * 48 - BLOCK_FRAMES / 2, ms * 48 + BLOCK_FRAMES / 2);
  expect(peakOf(sound.left, 0, 50 * 48)).toBe(0);
  expect(levelAt(100)).toBeCloseTo(0.5, 1);
  expect(levelAt(150)).toBeCloseTo(1, 1);
  // It falls fast at first and arrives on time.
  expect(levelAt(250)).toBeCloseTo(0.55, 1);
  expect(levelAt(352)).toBeCloseTo(0.5, 2);
  expect(levelAt(590)).toBeCloseTo(0.5, 3);
  // The release runs from 600 to about 750 ms: it mustn't end early, and must then leave exact
  // silence.
  expect(peakOf(sound.left, 690 * 48)).toBeGreaterThan(0.001);
  expect(peakOf(sound.left, 753 * 48)).toBe(0);
});

test("the other envelopes and the LFOs keep time too", () => {
  const moved = (source: "env2" | "lfo1", change: SynthPatchUpdate) => {
    // Pan makes a modulation source audible: `placeOf` compares the power of both sides, so
    // loudness cancels out. At this depth the place equals the source's own value, as 0.99 after
    // 198 of 200 ms of attack shows.
    const route = { source, target: "pan", depth: 0.5 } as const;
    const sound = play(patchWith(FULL, { modMatrix: [route] }, change), { pitchMidi: 108, seconds: 1, releaseAt: 0.7 });
    return (ms: number) => placeOf(sound, ms * 48 - BLOCK_FRAMES / 2, ms * 48 + BLOCK_FRAMES / 2);
  };
  const env2 = moved("env2", { env2: { envelope: { attackMs: 200, decayMs: 300, sustain: 0.4, releaseMs: 100 } } });
  expect([100, 198, 503, 690].map((ms) => Number(env2(ms).toFixed(2)))).toEqual([0.5, 0.99, 0.4, 0.4]);

  const lfo = { enabled: true, rateHz: 2.5 };
  const shapes = {
    sine: [0, 1, 0, -1],
    triangle: [0, 1, 0, -1],
    saw: [-1, -0.5, 0, 0.5],
    square: [1, 1, -1, -1],
  };
  for (const [waveform, quarters] of Object.entries(shapes) as [keyof typeof shapes, number[]][]) {
    const heard = moved("lfo1", { lfo1: { ...lfo, waveform } });
    // A cycle lasts 400 ms, so this reads the quarters of the second one, 7 ms late to stay clear
    // of the jumps of saw and square.
    for (const [quarter, value] of quarters.entries()) expect(heard(407 + quarter * 100)).toBeCloseTo(value, 0);
  }
  const steps = moved("lfo1", { lfo1: { ...lfo, waveform: "sampleHold" } });
  // Both moments lie in the first cycle and share its value; 420 ms is in the next.
  expect(steps(20)).toBeCloseTo(steps(380), 2);
  expect(Math.abs(steps(420) - steps(380))).toBeGreaterThan(0.05);
  const fading = moved("lfo1", { lfo1: { ...lfo, waveform: "square", fadeInMs: 400 } });
  // A quarter of the fade has passed while the square stands at 1. At 450 ms the fade is over and
  // the square is high again.
  expect(fading(100)).toBeCloseTo(0.25, 1);
  expect(fading(450)).toBeCloseTo(1, 1);
});

test("what a patch lacks is played as in the default sound", () => {
  // The cast lets required fields be absent, such as `gain` and the envelopes.
  const sparse = { masterLevel: 0.4, oscA: { source: { mode: "synth", waveformPosition: 2 } } } as SynthPatchWire;
  const whole = patchWith(SAW, { masterLevel: 0.4 });
  expect(difference(play(sparse, { seconds: 0.1 }), play(whole, { seconds: 0.1 }))).toBe(0);
});

test("every factory preset sounds, and is silent after its release", () => {
  const samples = Object.values(CURATED_BUFFER_IDS).map((id) => recording(id, 2));
  for (const { name, patch, audition } of SYNTH_FACTORY_PRESET_CATALOG) {
    const releaseAt = audition.durationMs / 1000;
    // The extra 10 ms leave room for the release to begin only at the next block.
    const end = releaseAt + patch.amp.envelope.releaseMs / 1000 + 0.01;
    const { left, right } = play(engineForm(patch), {
      pitchMidi: audition.pitch,
      velocity: audition.velocity / 127,
      seconds: end + 0.1,
      releaseAt,
      samples,
    });
    expect([...left, ...right].every(Number.isFinite), name).toBe(true);
    expect(decibels(peakOf(left)), name).toBeGreaterThan(-30);
    expect(decibels(peakOf(left)), name).toBeLessThan(-6);
    expect(peakOf(left, Math.round(end * 48000)), name).toBe(0);
  }
});
