/*
 * Copies the samples that a patch plays from projects into the preset library, and makes the patch
 * refer to those copies. Each listed asset is found by its content, checked, stored and then
 * replaced by an embedded reference. A refused payload or sample becomes a UserPresetError, while
 * errors from the disk or the database pass through unchanged.
 */
import { existsSync, readFileSync } from "node:fs";
import {
  assertUserPresetLibraryPayload,
  type EmbeddedSampleReference,
  listProjectAssetSampleRefsForEmbed,
  type ProjectAssetReference,
  prepareLibraryPayloadFromTrackPatch,
  rewriteProjectAssetsToEmbedded,
  SAMPLE_TOO_LARGE_MESSAGE,
  type SynthPatch,
  USER_PRESET_MAX_EMBEDDED_BYTES,
  UserPresetError,
  type UserPresetLibraryPayload,
  type UserPresetPayloadResult,
} from "@corvane/sound-catalog";
import { resolvePathWithinRoot, resolveProjectRoot } from "../localProject/assetFiles/assetPaths.ts";
import type { PresetLibrary } from "./presetLibrary.ts";
import { isContent, storeSample } from "./sampleBlobs.ts";

/** What is kept of a track's patch. The samples that it plays from a project are copied into the library. */
export function prepareStoredPayload(library: PresetLibrary, trackPatch: unknown): UserPresetLibraryPayload {
  const { patch } = accepted(prepareLibraryPayloadFromTrackPatch(trackPatch));
  // Checked again, because embedding has changed the references since the first check.
  return accepted(assertUserPresetLibraryPayload(embedProjectAssets(library, patch)));
}

function accepted(result: UserPresetPayloadResult): UserPresetLibraryPayload {
  if (!result.ok) throw new UserPresetError(result.code, result.message);
  return result.payload;
}

export function embedProjectAssets(library: PresetLibrary, patch: SynthPatch): SynthPatch {
  const byAssetId = new Map<string, EmbeddedSampleReference>();
  // Two assets with the same bytes become one sample, or the preset would contradict itself about its media type.
  const byContentHash = new Map<string, EmbeddedSampleReference>();
  for (const { asset } of listProjectAssetSampleRefsForEmbed(patch)) {
    // If assets A and B have the same hash, B gets A's sample, media type included, and the bytes
    // are read and stored once.
    const sample = byContentHash.get(asset.contentHash) ?? copyProjectAssetIntoLibrary(library, asset);
    byContentHash.set(asset.contentHash, sample);
    byAssetId.set(asset.assetId, sample);
  }
  return byAssetId.size === 0 ? patch : rewriteProjectAssetsToEmbedded(patch, byAssetId);
}

export function copyProjectAssetIntoLibrary(
  library: PresetLibrary,
  asset: ProjectAssetReference,
): EmbeddedSampleReference {
  const { contentHash, byteLength } = asset;
  // Compared by the recorded length, before a large file is read into memory.
  if (byteLength > USER_PRESET_MAX_EMBEDDED_BYTES) throw new UserPresetError("INVALID_PATCH", SAMPLE_TOO_LARGE_MESSAGE);
  const bytes = readFileSync(findPresentProjectAssetPath(library, asset));
  // The path comes from database records, and the file may have changed since they were written.
  if (!isContent(bytes, asset)) {
    throw new UserPresetError("INVALID_PATCH", "Project asset hash or length did not match before embedding.");
  }
  // A media type that is absent or blank becomes "audio/wav".
  const sample = { contentHash, byteLength, mediaType: asset.mediaType?.trim() || "audio/wav" };
  storeSample(library, sample, bytes);
  return { kind: "embedded", ...sample };
}

/** Whatever project has a copy of the bytes. */
export function findPresentProjectAssetPath(
  { db, projectsBaseDir }: PresetLibrary,
  { assetId, contentHash, byteLength }: ProjectAssetReference,
): string {
  // Searched by hash and length, not by asset id, so a copy in another project serves as well.
  const copies = db
    .prepare<[string, number], { project_id: string; local_relative_path: string }>(
      `SELECT project_id, local_relative_path FROM project_assets
       WHERE content_hash = ? AND byte_length = ? AND local_state = 'present' AND local_relative_path IS NOT NULL`,
    )
    .all(contentHash, byteLength);
  const path = copies
    .map((copy) =>
      resolvePathWithinRoot(resolveProjectRoot(projectsBaseDir, copy.project_id), copy.local_relative_path),
    )
    .find((copy) => existsSync(copy));
  // A row can say "present" although its file is gone, hence the look at the disk above.
  if (path) return path;
  throw new UserPresetError(
    "PROJECT_ASSET_UNSUPPORTED",
    `Project asset ${assetId} is not available locally to save as a user preset.`,
  );
}
