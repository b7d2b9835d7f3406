/*
 * Turns a stored preset into a patch for one project. The preset repository builds the patch and
 * is given a callback, which imports a sample into that project and answers the reference to put
 * in its place.
 */
import { randomUUID } from "node:crypto";
import { type SynthPatch, UserPresetError } from "@corvane/sound-catalog";
import { getLocalProjectRepository } from "../localProject/index.ts";
import { getUserPresetRepository } from "./openUserPresets.ts";
import type { IngestSample } from "./userPresetRepository.ts";

/** The preset's patch for a track of the project, which gets copies of the samples. */
export function applyPresetToProject(id: string, projectId: string): Promise<SynthPatch> {
  const ingest: IngestSample = async ({ mediaType, sourcePath }) => {
    const imported = { projectId, assetId: randomUUID(), sourcePath, mediaType };
    const asset = await getLocalProjectRepository().importCollectedAsset(imported);
    // Taken from the import's answer, not from the request. The hash can be absent there, and the
    // reference can't do without it.
    const { assetId, contentHash, byteLength } = asset;
    if (!contentHash) throw new UserPresetError("INVALID_PATCH", "Ingested sample is missing a content hash.");
    return {
      kind: "projectAsset",
      asset: { assetId, contentHash, byteLength, mediaType: asset.mediaType ?? mediaType },
    };
  };
  return getUserPresetRepository().materializePatchForProject(id, ingest);
}
