/*
 * Tests the way of a patch from a track into the library and back, and what happens when a sample
 * can't be found on that way. It also covers auditioning a preset whose embedded samples can't be
 * played yet. The patches come from the shared builders, with the first argument of patchPlaying
 * going to oscA and the second to oscB.
 */
import { expect, test } from "vitest";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { withEmbeddedSampleOscillatorsDisabled } from "./auditionPatch.ts";
import { listSampleRefs } from "./patchSampleRefs.ts";
import { userPresetPatchesEquivalent } from "./presetPatchEquivalence.ts";
import { rewriteEmbeddedToProjectAssets, rewriteProjectAssetsToEmbedded } from "./rewriteSampleRefs.ts";
import { embedded, hashA, hashB, patchPlaying, projectAsset } from "./testing/userPresets.ts";

const asset = projectAsset(hashA);
const { assetId } = asset.asset;

test("saving and applying a preset turn its samples over and back, with their names", () => {
  // Only oscA has a display name of its own, so the two oscillators show both cases of naming.
  const onTrack = patchPlaying({ ...asset, displayName: "Kick" }, asset);
  const inLibrary = rewriteProjectAssetsToEmbedded(onTrack, new Map([[assetId, embedded(hashA)]]));
  expect(listSampleRefs(inLibrary)).toEqual([{ ...embedded(hashA), displayName: "Kick" }, embedded(hashA)]);
  // The name "a file" belongs to the asset that was found. It is only a fallback: oscA keeps
  // "Kick", and oscB, which has no name, takes it.
  const applied = rewriteEmbeddedToProjectAssets(inLibrary, new Map([[hashA, { ...asset, displayName: "a file" }]]));
  expect(listSampleRefs(applied)).toEqual([
    { ...asset, displayName: "Kick" },
    { ...asset, displayName: "a file" },
  ]);
  expect(userPresetPatchesEquivalent(applied, inLibrary)).toBe(true);
  // Here oscA plays different content, which must count as a change even though oscB still
  // matches.
  expect(userPresetPatchesEquivalent(applied, patchPlaying(embedded(hashB), embedded(hashA)))).toBe(false);
});

test("a sample that is missing stops either", () => {
  // Returns the open expectation, so that each case adds its own toThrow. A map typed with never
  // as its value fits both rewriters, whose maps hold different kinds of reference.
  const missing = (rewrite: (patch: SynthPatch, found: ReadonlyMap<string, never>) => SynthPatch, patch: SynthPatch) =>
    expect(() => rewrite(patch, new Map<string, never>()));
  missing(rewriteProjectAssetsToEmbedded, patchPlaying(undefined, asset)).toThrow(
    expect.objectContaining({
      code: "NOT_FOUND",
      message: `Missing embedded sample for project asset ${assetId}.`,
    }),
  );
  missing(rewriteEmbeddedToProjectAssets, patchPlaying(embedded(hashA))).toThrow(
    expect.objectContaining({
      code: "NOT_FOUND",
      message: `Missing project asset for embedded sample ${hashA}.`,
    }),
  );
});

test("a preset is auditioned without the oscillators whose samples aren't in the project", () => {
  const patch = patchPlaying(embedded(hashA), { kind: "curated", sourceId: "kick-transient" });
  const { oscA } = patch;
  // The waveform position 1 in the expected source comes from lastSynthWaveformPosition. The
  // curated sample on oscB must stay enabled and unchanged.
  expect(withEmbeddedSampleOscillatorsDisabled({ ...patch, oscA: { ...oscA, lastSynthWaveformPosition: 1 } })).toEqual({
    ...patch,
    oscA: {
      ...oscA,
      enabled: false,
      source: { mode: "synth", waveformPosition: 1 },
      lastSynthWaveformPosition: 1,
    },
  });
});
