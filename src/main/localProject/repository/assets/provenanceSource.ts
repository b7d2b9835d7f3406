import { type GeneratedAssetProvenanceSource, generatedAssetProvenanceSourceSchema } from "@corvane/sound-catalog";

const OBJECT_KEY = /^projects\/(?<projectId>[^/]+)\/assets\/(?<assetId>[^/]+)\/(?<contentHash>[0-9a-f]{64})$/;

/**
 * The asset that the hosted service knows under a key such as "projects/p/assets/a/<hash>". Answers nothing for other
 * keys, and for one of other bytes than the expected.
 */
export function provenanceSourceFromObjectKey(
  objectKey: string,
  expectedContentHash: string,
): GeneratedAssetProvenanceSource | undefined {
  const source = OBJECT_KEY.exec(objectKey)?.groups;
  return source?.contentHash === expectedContentHash
    ? generatedAssetProvenanceSourceSchema.safeParse({ ...source }).data
    : undefined;
}
