/*
 * Fixes what counts as the same sound once both patches are normalised. Each pair is compared in
 * both directions, because the comparison of routes looks those of one patch up in the other and
 * could come out lopsided. The near misses show where the tolerance of 0.000001 applies and where
 * it doesn't.
 */
import { expect, test } from "vitest";
import { SYNTH_PATCH_PRESETS } from "./builtInPatches.ts";
import { normalizeSynthPatch } from "./normalizeSynthPatch.ts";
import { synthPatchesEquivalent } from "./synthPatchesEquivalent.ts";

const source = { mode: "sample", rootMidiNote: 60, fadeOutMs: 10 };
const asset = { assetId: "0b5a3c1e-6f0d-4e0b-9d5c-2f6f0e1a7b42", durationSeconds: 1 };
const routes = [
  { source: "lfo1", target: "pan", depth: 0.5 },
  { source: "env2", target: "pan", depth: 0.1 },
];

// The cutoffs differ by 0.0000005, half the tolerance. A playback mode of "oneShot" equals none
// given, and a remembered sample isn't compared at all.
test.each([
  [{}, undefined],
  [{ filter: { cutoffHz: 1000 } }, { filter: { cutoffHz: 1000.0000005 } }],
  [{ modMatrix: routes }, { modMatrix: routes.toReversed() }],
  [{ oscA: { source } }, { oscA: { source: { ...source, fadeOutMs: 10.0000001, playbackMode: "oneShot" } } }],
  [{ oscA: {} }, { oscA: { lastSampleSource: { ...source, sampleId: "kick-transient" } } }],
  [SYNTH_PATCH_PRESETS.subBass, normalizeSynthPatch(SYNTH_PATCH_PRESETS.subBass)],
])("%j sounds like %j", (a, b) => {
  expect(synthPatchesEquivalent(a, b)).toBe(true);
  expect(synthPatchesEquivalent(b, a)).toBe(true);
});

// Here the cutoffs differ by 0.000002, twice the tolerance. The root note and the sample reference
// get no tolerance: 0.0000001 is enough to tell them apart. An extra route counts even at depth 0,
// as the lists must be equally long, and a fade-in of 0 isn't the same as none given.
test.each([
  [{ filter: { cutoffHz: 1000 } }, { filter: { cutoffHz: 1000.000002 } }],
  [{ modMatrix: routes }, { modMatrix: [...routes, { source: "lfo2", target: "pan", depth: 0 }] }],
  [{ modMatrix: routes }, { modMatrix: [routes[0], { ...routes[1], target: "oscAFine" }] }],
  [{ oscA: { source } }, { oscA: { source: { ...source, fadeInMs: 0 } } }],
  [{ oscA: { source } }, { oscA: { source: { ...source, rootMidiNote: 60.0000001 } } }],
  [{ oscA: { source } }, { oscA: { source, lastSynthWaveformPosition: 1 } }],
  [{ oscA: { source } }, { oscA: { source: { mode: "synth" } } }],
  [
    { oscA: { source: { ...source, sampleRef: { kind: "projectAsset", asset } } } },
    {
      oscA: {
        source: { ...source, sampleRef: { kind: "projectAsset", asset: { ...asset, durationSeconds: 1.0000001 } } },
      },
    },
  ],
  [{ lfo1: { syncDivision: "1/4" } }, {}],
  [SYNTH_PATCH_PRESETS.subBass, SYNTH_PATCH_PRESETS.detunedSawLead],
])("%j doesn't sound like %j", (a, b) => {
  expect(synthPatchesEquivalent(a, b)).toBe(false);
  expect(synthPatchesEquivalent(b, a)).toBe(false);
});
