/*
 * Pins the default patch and the default oscillator to written-out numbers instead of to the
 * constants they are built from, so a default changed in one of the imported models fails here.
 * The patch plays a sine at position 0, while an oscillator built without arguments is a saw at
 * position 2.
 */
import { expect, test } from "vitest";
import { defaultOscillatorParams } from "./oscillator.ts";
import { DEFAULT_SYNTH_PATCH, SYNTH_PATCH_SECTION_KEYS } from "./synthPatch.ts";

// Stored patches lack what equals the default, so a changed default would change their sound.
test("the default patch", () => {
  const unison = { voices: 1, detuneCents: 0, spread: 0 };
  const tuning = { octave: 0, coarseSemitones: 0, fineCents: 0, unison };
  const sine = { mode: "synth", waveformPosition: 0 };
  const envelope = { attackMs: 5, decayMs: 400, sustain: 0.5, releaseMs: 150 };
  const lfo = { enabled: false, waveform: "sine", rateMode: "free", phaseDeg: 0, retrigger: false, fadeInMs: 0 };
  expect(DEFAULT_SYNTH_PATCH).toStrictEqual({
    version: 3,
    oscA: { enabled: true, source: sine, level: 0.5, ...tuning },
    oscB: { enabled: false, source: sine, level: 0, ...tuning },
    sub: { enabled: false, waveform: "sine", octave: -1, level: 0.35 },
    noise: { enabled: false, type: "white", level: 0 },
    filter: { enabled: false, mode: "lowpass", cutoffHz: 4000, q: 0.7, keytrack: 0, velocityToFilter: 0 },
    amp: { envelope: { delayMs: 0, attackMs: 8, decayMs: 300, sustain: 0.7, releaseMs: 150 }, velocityToAmp: 1 },
    env2: { envelope },
    env3: { envelope },
    lfo1: { ...lfo, rateHz: 1 },
    lfo2: { ...lfo, rateHz: 0.25 },
    modMatrix: [],
    masterLevel: 0.2,
  });
  // The strict comparison above ignores the order of keys, this one doesn't. It also fails when a
  // section of the patch is absent from the key list, which the list's own type can't notice.
  expect(Object.keys(DEFAULT_SYNTH_PATCH)).toEqual(["version", ...SYNTH_PATCH_SECTION_KEYS]);
});

test("an oscillator built without a position is a saw and shares nothing", () => {
  const oscillator = defaultOscillatorParams();
  expect(oscillator.source).toEqual({ mode: "synth", waveformPosition: 2 });
  // Compares identity, not content: two calls must not hand out the same unison object.
  expect(oscillator.unison).not.toBe(defaultOscillatorParams().unison);
});
