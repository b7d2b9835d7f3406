/*
 * Pins what the strict guards let through and what they refuse. Most tables take a value known to
 * be good, usually a part of the default patch, change one thing in it and state the verdict. The
 * cases sit on the edges of the rules: the last length that passes beside the first that fails, or
 * a key that is absent beside one that is present without a value. Patches, mod matrices, LFOs and
 * sample references are each put to their own guard.
 */
import { describe, expect, test } from "vitest";
import { SYNTH_MOD_DESTINATION_IDS } from "../model/modDestinationTable.ts";
import { SYNTH_MOD_SOURCE_IDS } from "../model/modRoute.ts";
import { DEFAULT_SYNTH_PATCH } from "../model/synthPatch.ts";
import { isSynthModMatrix } from "./modMatrixGuards.ts";
import { isSynthOscillatorSampleSource, isSynthSampleReference } from "./oscillatorGuards.ts";
import {
  isCanonicalSynthPatch,
  isCompleteSynthPatchDocument,
  isSynthLfoParams,
  isVersionedSynthPatch,
} from "./synthPatchGuards.ts";

const { filter, sub, noise, oscA, env2, lfo1 } = DEFAULT_SYNTH_PATCH;
const route = { source: "lfo1", target: "pan", depth: 0.5 };
/**
 * Fit for the older matrix only: the same route stands in it twice and one slot is switched off,
 * both of which the current matrix refuses.
 */
const slots = [route, route, { source: "off", target: "off", depth: 0 }];

test.each([
  ["the default patch", {}],
  ["a resonance beyond what an update may set", { filter: { ...filter, q: 24 } }],
  ["an older matrix in an older patch", { version: 2, modMatrix: slots }],
  ["a current matrix in an older patch", { version: 2, modMatrix: [route] }],
  ["a memory on a waveform oscillator", { oscA: { ...oscA, lastSynthWaveformPosition: 1.5 } }],
])("%s is canonical", (_, change) => {
  // The change replaces whole sections, as the spread is shallow; that is why the rows spread the
  // default section before they alter a field.
  expect(isCanonicalSynthPatch({ ...DEFAULT_SYNTH_PATCH, ...change })).toBe(true);
});

// One change to a patch that is otherwise canonical, so a row that passes points at the one rule
// that has gone. The version stays at 3 unless the row sets it, which is what makes the older
// matrix wrong here and right in the table above.
test.each([
  ["a stray key", { name: "Lead" }],
  ["a stray key in a section", { filter: { ...filter, slope: 12 } }],
  ["its version as text", { version: "3" }],
  ["a later version", { version: 4 }],
  ["a delay where there is none", { env2: { envelope: { ...env2.envelope, delayMs: 0 } } }],
  ["an older matrix", { modMatrix: slots }],
  ["a resonance out of range", { filter: { ...filter, q: 24.01 } }],
  ["a number that is none", { masterLevel: Number.NaN }],
  ["a sub oscillator at its own octave", { sub: { ...sub, octave: 0 } }],
  ["a saw as sub oscillator", { sub: { ...sub, waveform: "saw" } }],
  ["pink noise", { noise: { ...noise, type: "pink" } }],
  ["half an octave", { oscA: { ...oscA, octave: 0.5 } }],
  ["a memory without a value", { oscA: { ...oscA, lastSynthWaveformPosition: undefined } }],
  ["a section without a value", { lfo1: null }],
])("a patch with %s is not canonical", (_, change) => {
  expect(isCanonicalSynthPatch({ ...DEFAULT_SYNTH_PATCH, ...change })).toBe(false);
});

test("a whole patch is told from a change to one", () => {
  // Takes the section out altogether, so that its key is absent rather than undefined.
  const { lfo2: _, ...incomplete } = DEFAULT_SYNTH_PATCH;
  expect([2, 3, 4, "3", undefined].map((version) => isVersionedSynthPatch({ version }))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
  // Completeness asks for the key alone: null will do for a section here, though the canonical
  // guard refuses it.
  expect(isCompleteSynthPatchDocument({ ...incomplete, lfo2: null })).toBe(true);
  expect(isCompleteSynthPatchDocument(incomplete)).toBe(false);
});

test("a matrix holds every route there is, and none twice", () => {
  // Each source paired with each target, at the lowest depth that a route may have.
  const every = SYNTH_MOD_SOURCE_IDS.flatMap((source) =>
    SYNTH_MOD_DESTINATION_IDS.map((target) => ({ source, target, depth: -1 })),
  );
  expect(isSynthModMatrix(every)).toBe(true);
  // This pair is already in the list at depth -1; the other depth of 0.5 doesn't make it a
  // different route.
  expect(isSynthModMatrix([...every, route])).toBe(false);
  expect(isSynthModMatrix([route, { ...route, depth: 0 }])).toBe(false);
  // The key belongs to updates, where it takes a route away; a stored route may not carry it.
  expect(isSynthModMatrix([{ ...route, remove: true }])).toBe(false);
});

// The mode and the division are independent: sync may lack one and free may keep one. The length
// runs from 1 to 16, whatever the text says.
test.each([
  ["sync", undefined, true],
  ["free", "1/4", true],
  ["sync", "x".repeat(16), true],
  ["sync", "x".repeat(17), false],
  ["sync", "", false],
])("an LFO in %s mode with the division %j: %s", (rateMode, syncDivision, valid) => {
  // Spreading false adds no key. Passing an undefined division on would leave the key in place,
  // and the guard refuses a key without a value.
  expect(isSynthLfoParams({ ...lfo1, rateMode, ...(syncDivision !== undefined && { syncDivision }) })).toBe(valid);
});

describe("a sample reference", () => {
  // The hash is 64 lower-case hex digits, "9f" 32 times over; the same hash in upper case is
  // refused below.
  const asset = { assetId: "0b5a3c1e-6f0d-4e0b-9d5c-2f6f0e1a7b42", contentHash: "9f".repeat(32), byteLength: 8 };
  const projectAsset = { kind: "projectAsset", asset };
  const embedded = { kind: "embedded", contentHash: asset.contentHash, byteLength: 8, mediaType: "audio/wav" };
  const kick = { kind: "curated", sourceId: "kick-transient" };

  test.each([
    kick,
    projectAsset,
    { ...projectAsset, displayName: "x".repeat(64) },
    embedded,
    { kind: "unavailableLegacy", legacySampleId: "old-kick" },
  ])("%j is valid", (reference) => {
    expect(isSynthSampleReference(reference)).toBe(true);
  });

  // Among the display names, doubled and leading spaces, 65 characters, the asset's own id and a
  // key set to undefined all fail. A byte length of 2 ** 53 is the first whole number beyond the
  // safe integers.
  test.each([
    { ...kick, sourceId: "old-kick" },
    { ...kick, asset },
    { ...projectAsset, asset: { ...asset, displayName: "Kick" } },
    { ...projectAsset, displayName: "Soft  Kick" },
    { ...projectAsset, displayName: " Kick" },
    { ...projectAsset, displayName: "x".repeat(65) },
    { ...projectAsset, displayName: asset.assetId },
    { ...projectAsset, displayName: undefined },
    { ...embedded, contentHash: asset.contentHash.toUpperCase() },
    { ...embedded, byteLength: 0 },
    { ...embedded, byteLength: 2 ** 53 },
    { ...embedded, mediaType: "  " },
    { kind: "unavailableLegacy", legacySampleId: " " },
    { kind: "later" },
    "kick-transient",
  ])("%j is not", (reference) => {
    expect(isSynthSampleReference(reference)).toBe(false);
  });

  test("stands in a source with a whole root note", () => {
    const source = { mode: "sample", sampleRef: kick, rootMidiNote: 60, pitchTracking: true };
    expect(isSynthOscillatorSampleSource(source)).toBe(true);
    // A MIDI note is whole and ends at 127, so both a half and 128 fall out.
    expect(isSynthOscillatorSampleSource({ ...source, rootMidiNote: 60.5 })).toBe(false);
    expect(isSynthOscillatorSampleSource({ ...source, rootMidiNote: 128 })).toBe(false);
    expect(isSynthOscillatorSampleSource({ ...source, startMs: null })).toBe(false);
  });
});
