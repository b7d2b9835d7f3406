import type { ProjectAssetReference } from "./projectAssetReference.ts";

/** The SHA-256 of a sample that a preset carries with it. */
export const SYNTH_PATCH_CONTENT_HASH_PATTERN = /^[0-9a-f]{64}$/;

/** The sample that an oscillator plays. */
export type SynthSampleReference =
  | { readonly kind: "curated"; readonly sourceId: string }
  | { readonly kind: "projectAsset"; readonly asset: ProjectAssetReference; readonly displayName?: string }
  | {
      /** Travels inside a user preset; a track never holds one. */
      readonly kind: "embedded";
      readonly contentHash: string;
      readonly byteLength: number;
      readonly mediaType: string;
      readonly displayName?: string;
    }
  /** An old sample id that nothing answers to any more, kept so that the patch still says what it used. */
  | { readonly kind: "unavailableLegacy"; readonly legacySampleId: string };

export function curatedSynthSampleReference(sourceId: string): SynthSampleReference {
  return { kind: "curated", sourceId };
}

export function synthSampleReferenceKey(reference: SynthSampleReference): string {
  switch (reference.kind) {
    case "curated":
      return reference.sourceId;
    case "projectAsset":
      return reference.asset.assetId;
    case "embedded":
      return reference.contentHash;
    default:
      return reference.legacySampleId;
  }
}
