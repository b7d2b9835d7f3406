/*
 * Pins down how stored patches of any age or shape become complete ones: defaults for junk, limits
 * for each section, the choice between synth and sample sources, and what an oscillator remembers.
 * The reference copy and the search for unknown sample ids are tested on their own. A property
 * test at the end checks that a second normalisation changes nothing.
 */
import * as fc from "fast-check";
import { describe, expect, test } from "vitest";
import { DEFAULT_SYNTH_PATCH, SYNTH_PATCH_SECTION_KEYS } from "../model/synthPatch.ts";
import { normalizeSynthSampleReference } from "./normalizeSampleReference.ts";
import { normalizeSynthPatch } from "./normalizeSynthPatch.ts";
import { unknownSynthOscillatorSampleIds } from "./unknownSampleIds.ts";

const asset = { assetId: "0b5a3c1e-6f0d-4e0b-9d5c-2f6f0e1a7b42", contentHash: "9f".repeat(32), byteLength: 8 };
const pluck = { kind: "curated", sourceId: "synth_oneshot_pluck_c4" };
/**
 * The source that a bare { mode: "sample" } must turn into. It has no window keys, so a strict
 * comparison also proves that none are invented.
 */
const pluckSource = {
  mode: "sample",
  sampleRef: pluck,
  rootMidiNote: 60,
  pitchTracking: true,
  playbackMode: "oneShot",
};

// An object with unusable sections, such as a filter of "off", must end like no patch at all.
test.each([undefined, null, 7, "patch", [], {}, { version: 2 }, { oscA: null, filter: "off", modMatrix: null }])(
  "%j is the default patch",
  (input) => {
    // Both default oscillators play the waveform at 0, and the result repeats that position as the
    // remembered one.
    expect(normalizeSynthPatch(input)).toStrictEqual({
      ...DEFAULT_SYNTH_PATCH,
      oscA: { ...DEFAULT_SYNTH_PATCH.oscA, lastSynthWaveformPosition: 0 },
      oscB: { ...DEFAULT_SYNTH_PATCH.oscB, lastSynthWaveformPosition: 0 },
    });
  },
);

// Numbers out of range go to the nearest limit, but a value of the wrong type goes to the default:
// the cutoff "800" becomes 4000, not 800. Halves round up, so 1.5 gives 2 and -2.5 gives -2. An
// octave of -0.4 must give a plain 0, since the strict comparison tells it from -0.
test.each([
  ["filter", { cutoffHz: 5, q: 0.1 }, { cutoffHz: 20, q: 0.5 }],
  ["filter", { cutoffHz: 30000, q: 20 }, { cutoffHz: 18000, q: 12 }],
  ["filter", { cutoffHz: "800", mode: "Notch" }, { cutoffHz: 4000, mode: "lowpass" }],
  ["sub", { waveform: "triangle", octave: -3 }, { waveform: "sine", octave: -1 }],
  ["noise", { type: "pink", level: 2 }, { type: "white", level: 1 }],
  ["oscA", { octave: 1.5, coarseSemitones: -2.5 }, { octave: 2, coarseSemitones: -2 }],
  ["oscA", { octave: -0.4, coarseSemitones: 70 }, { octave: 0, coarseSemitones: 48 }],
  ["oscA", { unison: { voices: 8.6 } }, { unison: { voices: 8, detuneCents: 0, spread: 0 } }],
  ["oscB", { enabled: true }, { level: 0 }],
  ["lfo1", { rateMode: "Sync", rateHz: 0, syncDivision: "1/8T" }, { rateMode: "free", rateHz: 0.01 }],
  ["lfo2", { rateMode: "sync", waveform: "noise" }, { waveform: "sine", rateHz: 0.25 }],
] as const)("a stored %s of %o gets %o", (section, stored, expected) => {
  // Expected values are layered: defaults, then what was stored, then the corrections. A stored
  // key without a correction must therefore survive, as the syncDivision "1/8T" does even though
  // its LFO runs free.
  expect(normalizeSynthPatch({ [section]: stored })[section]).toStrictEqual({
    ...normalizeSynthPatch({})[section],
    ...stored,
    ...expected,
  });
});

describe("the source of an oscillator", () => {
  // A position that is present wins over a waveform name, even when it is null and falls back to
  // 0. An unreadable name counts as "saw", which is 2. In the last row the reference alone doesn't
  // make a sample: without the mode, the source is a synth at its default position.
  test.each([
    [{ mode: "synth", waveform: "square" }, 3],
    [{ waveform: "pulse" }, 2],
    [{ waveform: null }, 2],
    [{ waveformPosition: 5, waveform: "sine" }, 3],
    [{ waveformPosition: null, waveform: "square" }, 0],
    [{ sampleRef: pluck, startMs: 5 }, 0],
  ])("%j is the waveform at %d", (source, waveformPosition) => {
    expect(normalizeSynthPatch({ oscA: { source } }).oscA.source).toStrictEqual({ mode: "synth", waveformPosition });
  });

  // A null endMs counts as given and becomes 0, whereas a missing one stays missing. The root note
  // 60.4 is kept, because stored notes aren't rounded.
  test.each([
    ["without a reference", {}, {}],
    [
      "with a known id, which wins over a reference",
      { sampleId: "kick-transient", sampleRef: { kind: "projectAsset", asset } },
      { sampleRef: { kind: "curated", sourceId: "kick-transient" } },
    ],
    [
      "with an id that nothing answers to",
      { sampleId: "old-kick" },
      { sampleRef: { kind: "unavailableLegacy", legacySampleId: "old-kick" } },
    ],
    [
      "with an empty id",
      { sampleId: "", sampleRef: { kind: "later", x: [1] } },
      { sampleRef: { kind: "later", x: [1] } },
    ],
    [
      "out of range",
      { startMs: 7000, endMs: null, fadeInMs: 900, rootMidiNote: 200 },
      { startMs: 5000, endMs: 0, fadeInMs: 500, rootMidiNote: 127 },
    ],
    ["between two notes", { rootMidiNote: 60.4, playbackMode: "gate" }, { rootMidiNote: 60.4, playbackMode: "gate" }],
  ])("is a sample %s", (_, source, expected) => {
    const { oscA } = normalizeSynthPatch({ oscA: { source: { mode: "sample", ...source } } });
    expect(oscA.source).toStrictEqual({ ...pluckSource, ...expected });
  });
});

test("a sample reference is copied with its known fields and a clean name", () => {
  const projectAsset = normalizeSynthSampleReference({
    kind: "projectAsset",
    asset,
    displayName: " Soft   Kick ",
    id: 4,
  });
  expect(projectAsset).toStrictEqual({ kind: "projectAsset", asset, displayName: "Soft Kick" });
  // The comparison above goes by value and would accept the same object. This one goes by identity
  // and proves that the asset was copied.
  expect(Object.values(projectAsset)).not.toContain(asset);
  const embedded = { kind: "embedded", contentHash: asset.contentHash, byteLength: 8, mediaType: "audio/wav" };
  // The id of an asset is not accepted as a display name, so the name disappears along with the
  // unknown key.
  expect(normalizeSynthSampleReference({ ...embedded, displayName: asset.assetId, id: 4 })).toStrictEqual(embedded);
});

test("an oscillator remembers only the source that it doesn't play", () => {
  const memories = { lastSynthWaveformPosition: 9, lastSampleSource: pluckSource };
  // While the sample plays, its own memory is removed, and the remembered position 9 is limited to
  // 3.
  const sampled = normalizeSynthPatch({ oscA: { source: pluckSource, ...memories } }).oscA;
  expect(sampled).toMatchObject({ source: pluckSource, lastSynthWaveformPosition: 3 });
  expect(sampled).not.toHaveProperty("lastSampleSource");
  // With a synth source the remembered position follows the waveform that plays: triangle is 1,
  // and the stored 9 is ignored. The sample memory stays.
  const synth = normalizeSynthPatch({ oscA: { source: { waveform: "triangle" }, ...memories } }).oscA;
  expect(synth).toMatchObject({ lastSynthWaveformPosition: 1, lastSampleSource: pluckSource });
});

test("a patch tells which of its old sample ids nothing answers to", () => {
  const named = (sampleId: unknown, mode = "sample") => ({ source: { mode, sampleId } });
  const unknownIds = (oscA: unknown, oscB: unknown) => unknownSynthOscillatorSampleIds({ oscA, oscB });
  // An id used by both oscillators is reported once, and different ids come in the order of the
  // oscillators.
  expect(unknownIds(named("old-kick"), named("old-kick"))).toEqual(["old-kick"]);
  expect(unknownIds(named("old-snare"), named("old-kick"))).toEqual(["old-snare", "old-kick"]);
  expect(unknownIds(named("kick-transient"), named("old-kick", "synth"))).toEqual([]);
  // Normalising has already turned the id into an unavailableLegacy reference, so nothing is
  // reported. The question must be put to the patch as it was stored.
  expect(unknownIds(named(""), normalizeSynthPatch({ oscB: named("old-kick") }).oscB)).toEqual([]);
  expect(unknownSynthOscillatorSampleIds(null)).toEqual([]);
});

test("normalising leaves its own result alone, whatever was stored", async () => {
  // One dictionary serves all sections, so keys also turn up where they don't belong. Mixing real
  // field names and modes with arbitrary JSON reaches the deeper branches, which pure noise would
  // seldom do.
  const section = fc.dictionary(
    fc.constantFrom("enabled", "source", "lastSampleSource", "level", "octave", "envelope", "rateHz", "syncDivision"),
    fc.oneof(
      fc.jsonValue(),
      fc.dictionary(
        fc.constantFrom("mode", "sampleRef", "sampleId", "rootMidiNote", "startMs", "waveform", "attackMs"),
        fc.oneof(fc.constantFrom("sample", "synth", "saw"), fc.jsonValue()),
      ),
    ),
  );
  const stored = fc.record(Object.fromEntries(SYNTH_PATCH_SECTION_KEYS.map((key) => [key, section])));
  await fc.assert(
    fc.property(stored, (patch) => {
      // A merge normalises a patch that may already be normalised, so a value that shifted on each
      // pass would drift with every update.
      const normalized = normalizeSynthPatch(patch);
      expect(normalizeSynthPatch(normalized)).toStrictEqual(normalized);
    }),
  );
});
