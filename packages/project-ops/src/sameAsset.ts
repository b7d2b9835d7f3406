import type { ProjectAssetReference } from "@corvane/sound-catalog";

const FIELDS = [
  "assetId",
  "contentHash",
  "byteLength",
  "mediaType",
  "durationSeconds",
  "channels",
  "sampleRate",
] as const satisfies readonly (keyof ProjectAssetReference)[];

/** Whether both describe the same stored file in the same way. */
export function sameAsset(left: ProjectAssetReference, right: ProjectAssetReference): boolean {
  return FIELDS.every((field) => left[field] === right[field]);
}
