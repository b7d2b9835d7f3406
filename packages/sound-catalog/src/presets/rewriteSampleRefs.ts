import { normalizeSynthSampleDisplayName } from "../synth/model/sampleDisplayName.ts";
import type { SynthSampleReference } from "../synth/model/sampleReference.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { type EmbeddedSampleReference, mapSynthPatchSampleRefs } from "./patchSampleRefs.ts";
import { UserPresetError } from "./userPresetError.ts";

// A track plays samples of its project, a preset carries its own copies of them. These two lead from one to the other.

/** For saving a track's patch in the library. */
export function rewriteProjectAssetsToEmbedded(
  patch: SynthPatch,
  byAssetId: ReadonlyMap<string, EmbeddedSampleReference>,
): SynthPatch {
  return mapSynthPatchSampleRefs(patch, (reference) => {
    if (reference.kind !== "projectAsset") return reference;
    const { assetId } = reference.asset;
    const embedded = byAssetId.get(assetId);
    if (!embedded) throw new UserPresetError("NOT_FOUND", `Missing embedded sample for project asset ${assetId}.`);
    return { ...embedded, ...named(normalizeSynthSampleDisplayName(reference.displayName)) };
  });
}

/** For playing a preset on a track. */
export function rewriteEmbeddedToProjectAssets(
  patch: SynthPatch,
  byContentHash: ReadonlyMap<string, Extract<SynthSampleReference, { kind: "projectAsset" }>>,
): SynthPatch {
  return mapSynthPatchSampleRefs(patch, (reference) => {
    if (reference.kind !== "embedded") return reference;
    const { contentHash } = reference;
    const found = byContentHash.get(contentHash);
    if (!found) throw new UserPresetError("NOT_FOUND", `Missing project asset for embedded sample ${contentHash}.`);
    const displayName =
      normalizeSynthSampleDisplayName(reference.displayName) ?? normalizeSynthSampleDisplayName(found.displayName);
    return { kind: "projectAsset", asset: found.asset, ...named(displayName) };
  });
}

function named(displayName: string | undefined): { displayName?: string } {
  return displayName === undefined ? {} : { displayName };
}
