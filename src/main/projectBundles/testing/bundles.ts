/*
 * Makes what bundle tests need: sound files on disk, a song that plays them, and the export
 * request for that song. The assets from writeSounds go into songOf, and the song together with
 * the same assets into bundleExport, so ids, hashes and lengths agree everywhere. Nothing here
 * writes a bundle itself.
 */
import { createHash } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ExportReadiness } from "@corvane/agent";
import { type EngineProjectSnapshot, workingGeneration } from "@corvane/project-ops";
import type { ProjectBundleAsset, ProjectBundleExport } from "../../export/index.ts";
import { testAudioClip } from "../../localProject/testing/audioClips.ts";
import { TRACK_ID, testSnapshot, testTrack } from "../../localProject/testing/projects.ts";

/** Files that can be bundled, each named for its asset's id. */
export function writeSounds(folder: string, contents: Readonly<Record<string, Uint8Array>>): ProjectBundleAsset[] {
  return Object.entries(contents).map(([assetId, content]) => {
    // The key becomes the file name, and the folder has to exist already.
    const absolutePath = join(folder, `${assetId}.wav`);
    writeFileSync(absolutePath, content);
    const contentHash = createHash("sha256").update(content).digest("hex");
    return { assetId, contentHash, byteLength: content.length, mediaType: "audio/wav", absolutePath };
  });
}

/** One clip for each sound, one after the other. */
export function songOf(sounds: readonly ProjectBundleAsset[]): EngineProjectSnapshot {
  const clips = sounds.map(({ assetId, contentHash, byteLength }, index) => {
    // Clips start at beats 0, 8, 16 and so on, all on the one track that the snapshot gets below.
    const { asset, ...clip } = testAudioClip(1, { id: `clip ${index}`, trackId: TRACK_ID, startBeat: index * 8 });
    // Only id, hash and length come from the real file; the other fields stay those of the test
    // clip.
    return { ...clip, asset: { ...asset!, assetId, contentHash, byteLength } };
  });
  return testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips });
}

/** Of a project that is ready and doesn't change. */
export function bundleExport(
  snapshot: EngineProjectSnapshot,
  assets: readonly ProjectBundleAsset[],
): Omit<ProjectBundleExport, "chooseDestination"> {
  // One number for readiness, expectation and snapshot, so that none of them contradicts another.
  const generation = workingGeneration(3);
  const readiness: ExportReadiness = {
    projectId: snapshot.projectId,
    workingGeneration: generation,
    kind: "project_bundle",
    ready: true,
    engineReady: true,
    hasRenderableContent: true,
    missingAssetIds: [],
    blockers: [],
  };
  return {
    readiness,
    expectedProjectId: snapshot.projectId,
    expectedWorkingGeneration: generation,
    snapshot,
    snapshotWorkingGeneration: generation,
    assets,
  };
}

/**
 * Has to give the same 3 as bundleExport, or the project would seem to have changed since the
 * snapshot.
 */
export const unchanging = { getAuthoritativeWorkingGeneration: async () => workingGeneration(3) };
