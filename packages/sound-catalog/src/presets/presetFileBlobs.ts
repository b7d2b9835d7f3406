/*
 * Compares the sample blobs of a preset file with the embedded references in its patch, by content
 * hash, byte length and media type. References are first reduced to one for each hash, then the
 * counts are compared, then each reference is looked up among the blobs. The bytes themselves play
 * no part here, so whoever holds them has to compare their real length with byteLength.
 */
import { type EmbeddedSampleReference, listSampleRefs } from "./patchSampleRefs.ts";
import type { UserPresetEnvelope } from "./userPresetEnvelope.ts";
import { UserPresetError } from "./userPresetError.ts";

/** A sample that travels in a preset file. */
export interface UserPresetFileBlob {
  readonly contentHash: string;
  readonly byteLength: number;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

/** Throws unless the blobs are exactly the samples that the preset embeds. */
export function assertBlobSetMatchesEnvelope(
  envelope: UserPresetEnvelope,
  blobs: readonly Omit<UserPresetFileBlob, "bytes">[],
): void {
  const references = new Map<string, EmbeddedSampleReference>();
  for (const reference of listSampleRefs(envelope.payload.patch)) {
    if (reference.kind !== "embedded") continue;
    const { contentHash } = reference;
    const other = references.get(contentHash);
    // Both oscillators may embed the same sample, but then they must agree on its length and media
    // type. Different display names are no conflict.
    if (other && !isSameSample(other, reference)) {
      throw new UserPresetError(
        "UNSUPPORTED_SCHEMA",
        `Conflicting embedded sample references share content hash ${contentHash}.`,
      );
    }
    references.set(contentHash, reference);
  }
  // Blobs with the same hash collapse into one entry, so a map smaller than the list means a
  // duplicate.
  const blobsByHash = new Map(blobs.map((blob) => [blob.contentHash, blob]));
  if (blobsByHash.size !== blobs.length) {
    throw new UserPresetError("UNSUPPORTED_SCHEMA", "User preset file has duplicate sample blobs.");
  }
  // With equal counts and each reference found below, no blob can be left over. One reference to
  // one hash and one blob of another pass here and end as NOT_FOUND.
  if (blobsByHash.size !== references.size) {
    throw new UserPresetError("INVALID_PATCH", "User preset file blobs must match the embedded sample references.");
  }
  for (const [contentHash, reference] of references) {
    const blob = blobsByHash.get(contentHash);
    if (!blob) {
      throw new UserPresetError("NOT_FOUND", `Missing sample blob ${contentHash} in the user preset file.`);
    }
    if (!isSameSample(blob, reference)) {
      throw new UserPresetError(
        "INVALID_PATCH",
        `Sample blob metadata did not match embedded sample reference ${contentHash}.`,
      );
    }
  }
}

type SampleFacts = Pick<UserPresetFileBlob, "byteLength" | "mediaType">;

function isSameSample(a: SampleFacts, b: SampleFacts): boolean {
  return a.byteLength === b.byteLength && a.mediaType === b.mediaType;
}
