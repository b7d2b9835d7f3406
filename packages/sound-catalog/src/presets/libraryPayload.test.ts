/*
 * Checks both gates on a patch's way into the preset library: the one for a track's patch and the
 * stricter one for what the library stores. Where a patch has two faults, the expected code shows
 * which check comes first, so these cases also pin the order of the checks.
 */
import { expect, test } from "vitest";
import type { SynthSampleReference } from "../synth/model/sampleReference.ts";
import { mergeSynthPatch } from "../synth/patch/mergeSynthPatch.ts";
import { assertUserPresetLibraryPayload, prepareLibraryPayloadFromTrackPatch } from "./libraryPayload.ts";
import { embedded, hashA, hashB, legacy, patchPlaying, projectAsset } from "./testing/userPresets.ts";

/**
 * The limit written out, so that a change to the constant is noticed here.
 */
const tooLarge = "Embedded user-preset samples must be ≤ 2097152 bytes.";

test("a track's patch is saved without the samples that it only remembers", () => {
  // Oscillator A goes back to a waveform and only remembers its sample. B plays one of exactly the
  // largest size, which still passes.
  const patch = mergeSynthPatch(patchPlaying(projectAsset(hashA), projectAsset(hashB, 2097152)), {
    oscA: { source: { mode: "synth", waveformPosition: 1 } },
  });
  const { lastSampleSource, ...oscA } = patch.oscA;
  // Without a remembered sample at the start, the comparison below would prove nothing.
  expect(lastSampleSource).toBeDefined();
  expect(prepareLibraryPayloadFromTrackPatch(patch)).toStrictEqual({
    ok: true,
    payload: { patch: { ...patch, oscA } },
  });
});

// In the second case the size is refused although oscillator A has a legacy sample, since sizes
// are checked first. The last two hold the same kinds in swapped places, and oscillator A decides.
test.each<[string, string, unknown]>([
  ["INVALID_PATCH", "User presets require a complete canonical Synth patch.", { version: 3 }],
  ["INVALID_PATCH", tooLarge, patchPlaying(legacy, projectAsset(hashA, 3e6))],
  [
    "UNAVAILABLE_LEGACY",
    "This patch references an unavailable legacy sample and cannot be saved as a preset.",
    patchPlaying(legacy, embedded(hashA)),
  ],
  [
    "EMBEDDED_REF_ON_TRACK",
    "Tracks cannot persist user-library sample blobs. Apply the preset so samples become project assets.",
    patchPlaying(embedded(hashA), legacy),
  ],
])("a track's patch can't be saved: %s, %s", (code, message, patch) => {
  expect(prepareLibraryPayloadFromTrackPatch(patch)).toEqual({ ok: false, code, message });
});

/**
 * Of a kind that the library takes, but with an id that the catalogue of samples doesn't have.
 */
const unknownSample = { kind: "curated", sourceId: "nothing" } as const;

// Embedded samples are checked before all others: the bad hash in oscillator B wins over the
// project's sample in A. With 2097153 bytes the size is refused before the blank media type; with
// 2097152 the size passes and the media type is refused.
test.each<[string, string, SynthSampleReference, SynthSampleReference?]>([
  [
    "UNSUPPORTED_SCHEMA",
    "Embedded user-preset samples require a SHA-256 content hash.",
    projectAsset(hashA),
    embedded("A".repeat(64)),
  ],
  ["UNSUPPORTED_SCHEMA", "Embedded user-preset samples require a positive byteLength.", embedded(hashA, 0)],
  ["INVALID_PATCH", tooLarge, embedded(hashA, 2097153, " ")],
  ["UNSUPPORTED_SCHEMA", "Embedded user-preset samples require a mediaType.", embedded(hashA, 2097152, " ")],
  [
    "PROJECT_ASSET_UNSUPPORTED",
    "Library presets store copied sample bytes as embedded refs, not project assets.",
    projectAsset(hashA),
    legacy,
  ],
  [
    "UNAVAILABLE_LEGACY",
    "This patch references an unavailable legacy sample and cannot be stored as a preset.",
    legacy,
    unknownSample,
  ],
  [
    "UNSUPPORTED_SCHEMA",
    "Library presets only store curated sample references from the canonical catalog.",
    unknownSample,
  ],
  [
    "UNSUPPORTED_SCHEMA",
    "Library presets only store curated or embedded sample references.",
    { kind: "later" } as unknown as SynthSampleReference,
  ],
])("the library refuses a patch: %s, %s", (code, message, oscA, oscB) => {
  expect(assertUserPresetLibraryPayload(patchPlaying(oscA, oscB))).toEqual({ ok: false, code, message });
});
