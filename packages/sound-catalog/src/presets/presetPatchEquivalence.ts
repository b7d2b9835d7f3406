/*
 * Compares two patches after bringing their sample references into one common form, in which a
 * project asset looks like an embedded sample with the same content.
 */
import type { SynthSampleReference } from "../synth/model/sampleReference.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { synthPatchesEquivalent } from "../synth/patch/synthPatchesEquivalent.ts";
import { mapSynthPatchSampleRefs } from "./patchSampleRefs.ts";

/** Whether a track still sounds as its preset does. The same sample counts as the same wherever it is kept. */
export function userPresetPatchesEquivalent(a: SynthPatch, b: SynthPatch): boolean {
  return synthPatchesEquivalent(
    mapSynthPatchSampleRefs(a, embeddedSampleRefForComparison),
    mapSynthPatchSampleRefs(b, embeddedSampleRefForComparison),
  );
}

export function embeddedSampleRefForComparison(reference: SynthSampleReference): SynthSampleReference {
  switch (reference.kind) {
    case "embedded": {
      // Picking the fields drops the display name, so renaming a sample doesn't make a patch
      // differ.
      const { kind, contentHash, byteLength, mediaType } = reference;
      return { kind, contentHash, byteLength, mediaType };
    }
    case "projectAsset": {
      // An asset without a media type counts as WAV, and its assetId is left out because an
      // embedded sample has none.
      const { contentHash, byteLength, mediaType = "audio/wav" } = reference.asset;
      return { kind: "embedded", contentHash, byteLength, mediaType };
    }
    default:
      // Other kinds, such as curated samples, are compared as they stand.
      return reference;
  }
}
