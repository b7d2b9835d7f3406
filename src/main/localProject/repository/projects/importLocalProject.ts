/*
 * Turns a snapshot and a set of staged files into a stored project. The snapshot gets fresh ids
 * and is checked against the files before any of them is touched; then the files are moved into
 * the new folder, and the project is stored last, with a row for each file. A bad snapshot or a
 * missing file thus ends the import while everything still lies where it was.
 */
import { randomUUID } from "node:crypto";
import type { CreatedLocalProject } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { finalizeTempFile } from "../../assetFiles/assetFileStore.ts";
import {
  resolvePathWithinRoot,
  resolveProjectRoot,
  resolveRelativeCollectedAssetPath,
} from "../../assetFiles/assetPaths.ts";
import type { NewProjectAsset } from "../assets/newProjectAsset.ts";
import { extractAssetIdsFromSnapshot } from "../assets/referencedAssets.ts";
import type { LocalProjectStore } from "../store.ts";
import { freshenImportedSnapshotIds } from "./importedSnapshotIds.ts";
import { storeNewLocalProject } from "./newLocalProject.ts";
import { withNewProjectFolder } from "./newProjectFolder.ts";
import { remapSnapshotProjectId } from "./projectCopy.ts";

interface ImportLocalProjectInput {
  readonly name?: string | null;
  /** Valid as it is. */
  readonly snapshot: EngineProjectSnapshot;
  readonly assets: readonly StagedProjectAsset[];
  readonly ownerUserId?: string | null;
}

/** A file of the project to come, which is moved from where it lies. */
export interface StagedProjectAsset {
  readonly assetId: string;
  /**
   * Hash and length are checked against the file when it is moved, and a mismatch makes the import
   * fail.
   */
  readonly contentHash: string;
  readonly byteLength: number;
  readonly extension: string;
  readonly stagedPath: string;
  readonly mediaType?: string;
  readonly durationSeconds?: number;
  readonly channels?: number;
  readonly sampleRate?: number;
  readonly generatedProvenance?: object;
}

/** Makes a new project of a snapshot and its files. Leaves nothing behind when it fails. */
export async function importLocalProject(
  store: LocalProjectStore,
  input: ImportLocalProjectInput,
): Promise<CreatedLocalProject> {
  const now = Date.now();
  const projectId = randomUUID();
  // Also throws when a record refers to an entity that the snapshot doesn't have. Asset ids stay
  // the same, which is why the staged files can still be matched by them below.
  const snapshot = freshenImportedSnapshotIds(input.snapshot);
  const stagedAssets = requireReferencedAssets(snapshot, input.assets);
  const projectRoot = resolveProjectRoot(store.projectsBaseDir, projectId);
  return withNewProjectFolder(projectRoot, async () => {
    const assets: NewProjectAsset[] = [];
    for (const asset of stagedAssets) assets.push(await moveIntoProject(projectRoot, asset));
    return storeNewLocalProject(store, {
      projectId,
      requestedName: input.name ?? snapshot.project.name,
      // The project id is put in only here, together with the name, which is settled while the
      // project is being stored.
      buildSnapshot: (name) => remapSnapshotProjectId(snapshot, projectId, name),
      description: snapshot.project.description ?? null,
      ownerUserId: input.ownerUserId ?? null,
      assets,
      now,
    });
  });
}

/** What the project doesn't use stays where it is. */
function requireReferencedAssets(
  snapshot: EngineProjectSnapshot,
  assets: readonly StagedProjectAsset[],
): StagedProjectAsset[] {
  // A set, so that a sound played by several clips counts once.
  const referenced = new Set(extractAssetIdsFromSnapshot(snapshot));
  const used = assets.filter(({ assetId }) => referenced.has(assetId));
  // With two sounds referred to and one of them staged, 1 is compared with 2 and the import stops.
  if (used.length !== referenced.size) throw new Error("Imported project is missing referenced assets");
  return used;
}

async function moveIntoProject(projectRoot: string, asset: StagedProjectAsset): Promise<NewProjectAsset> {
  const { assetId, contentHash, byteLength, extension, stagedPath, generatedProvenance } = asset;
  // The same relative path places the file and goes into its row, so the row can't point anywhere
  // else.
  const relativePath = resolveRelativeCollectedAssetPath(assetId, contentHash, extension);
  await finalizeTempFile({
    tempPath: stagedPath,
    finalPath: resolvePathWithinRoot(projectRoot, relativePath),
    expectedHash: contentHash,
    expectedByteLength: byteLength,
  });
  // What the caller didn't give is recorded as null. There is no external source, as the file now
  // lies in the project's own folder, and no remote key.
  return {
    asset_id: assetId,
    content_hash: contentHash,
    byte_length: byteLength,
    media_type: asset.mediaType ?? null,
    duration_seconds: asset.durationSeconds ?? null,
    channels: asset.channels ?? null,
    sample_rate: asset.sampleRate ?? null,
    generated_provenance_json: generatedProvenance ? JSON.stringify(generatedProvenance) : null,
    local_relative_path: relativePath,
    external_source_path: null,
    remote_storage_key: null,
  };
}
