/*
 * Checks the lookup of grid values, the comparison of an instrument with its preset and the sound
 * that a reset loads. The comparison is tried for a sampler, for waveform presets and for a user
 * preset with a sample, each time with a pair of cases on either side of the line between same and
 * modified.
 */
import {
  curatedSynthSampleReference,
  DEFAULT_TRACK_INSTRUMENT_SOURCE,
  defaultSynthPatchForPreset,
  mapSynthPatchSampleRefs,
  normalizeSynthPatch,
  type SynthSampleReference,
} from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { findGridValue } from "./gridValues.ts";
import { defaultInstrumentSource, initSynthSound, isInstrumentSourceModified } from "./instrumentSound.ts";

/**
 * It has the form of a user preset's id, which sends it down the user branch of the code under
 * test.
 */
const USER_PRESET = "3f1a2b4c-5d6e-4f70-8a9b-0c1d2e3f4a5b";
const instrumentSource = DEFAULT_TRACK_INSTRUMENT_SOURCE;

// 0.25 + 1e-9 is within the tolerance of 1e-6, while 1/3 is about 0.083 away from 0.25, its
// nearest row.
test("a stored grid finds its row, and a triplet has none", () => {
  expect([findGridValue(0.25 + 1e-9)?.label, findGridValue(0)?.label, findGridValue(1 / 3)]).toEqual([
    "1/16",
    "Off",
    undefined,
  ]);
});

test("an instrument is modified when it sounds other than its preset", () => {
  const sampler = (tone: number) =>
    isInstrumentSourceModified({
      deviceKind: "sampler",
      presetId: "Piano:default",
      instrumentSource: { ...instrumentSource, tone },
    });
  // The tolerance must lie between these two: a difference of 1e-10 is rounding, one of 0.01 is a
  // change.
  expect([sampler(0.5000000001), sampler(0.51)]).toEqual([false, true]);

  const synth = (presetId: string, changes = {}) =>
    isInstrumentSourceModified({
      deviceKind: "synth",
      presetId,
      instrumentSource: { ...instrumentSource, ...changes },
    });
  expect(synth("Saw Wave")).toBe(false);
  // The patch in the source is what plays, whatever the preset's name says.
  expect(synth("Saw Wave", { synthPatch: defaultSynthPatchForPreset("Sine Wave") })).toBe(true);
  // A patch hides the older voice, which would come back with its removal.
  const synthPatch = defaultSynthPatchForPreset("Saw Wave");
  expect(synth("Saw Wave", { synthPatch, synthVoice: { gain: 0.5 } })).toBe(true);
});

test("a user preset's own sample is the same sample in the project", () => {
  const contentHash = "a".repeat(64);
  // The patch is normalised with a curated sample, and only then is the given reference put in.
  // Patches made here thus differ in nothing but that reference.
  const withSample = (reference: SynthSampleReference) =>
    mapSynthPatchSampleRefs(
      normalizeSynthPatch({
        oscA: {
          source: {
            mode: "sample",
            sampleRef: curatedSynthSampleReference("x"),
            rootMidiNote: 60,
            pitchTracking: true,
          },
        },
      }),
      () => reference,
    );
  const assetId = "11111111-2222-4333-8444-555555555555";
  const sound = {
    deviceKind: "synth",
    presetId: USER_PRESET,
    instrumentSource: {
      ...instrumentSource,
      synthPatch: withSample({ kind: "projectAsset", asset: { assetId, contentHash, byteLength: 10 } }),
    },
  } as const;
  // The preset embeds its sample, while the project refers to an asset. With the same hash and
  // length they count as one sample.
  const baseline = (byteLength: number) =>
    withSample({ kind: "embedded", contentHash, byteLength, mediaType: "audio/wav" });
  expect(isInstrumentSourceModified({ ...sound, baselinePatch: baseline(10) })).toBe(false);
  // The hash is the same here, so it is the length alone, 11 against 10, that makes the
  // difference.
  expect(isInstrumentSourceModified({ ...sound, baselinePatch: baseline(11) })).toBe(true);
  expect(isInstrumentSourceModified(sound)).toBe(true);
});

test("a reset loads what the preset begins with", () => {
  expect(initSynthSound()).toMatchObject({
    presetId: "Sine Wave",
    deviceKind: "synth",
    instrumentSource: { synthPatch: null, synthVoice: { waveform: "sine" } },
  });
  // Compared by identity: for other devices the constant itself comes back.
  expect(defaultInstrumentSource("drums", "Tr808:default")).toBe(DEFAULT_TRACK_INSTRUMENT_SOURCE);
  expect(() => defaultInstrumentSource("synth", USER_PRESET)).toThrow(`Unknown user preset: ${USER_PRESET}`);
});
