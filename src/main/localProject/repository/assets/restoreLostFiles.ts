import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import type { ProjectAsset } from "@corvane/agent";
import { copyIntoCollectedAsset } from "../../assetFiles/assetFileStore.ts";
import { resolvePathWithinRoot, resolveProjectRoot, resolveRelativeTempPath } from "../../assetFiles/assetPaths.ts";
import type { ProjectAssetRow } from "../records/projectAsset.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/**
 * The project's other sounds that were made from the same file, and have lost theirs, get it back: whoever misses a sound
 * imports its file once more, and all clips that were cut from it play again.
 */
export async function restoreLostFiles(store: LocalProjectStore, imported: ProjectAsset): Promise<void> {
  const { projectId, assetId, contentHash, byteLength, localRelativePath } = imported;
  if (!contentHash || !localRelativePath) return;
  const projectRoot = resolveProjectRoot(store.projectsBaseDir, projectId);
  const same = statement<Pick<ProjectAssetRow, "local_relative_path" | "local_state">>(
    store,
    `SELECT local_relative_path, local_state FROM project_assets
     WHERE project_id = ? AND content_hash = ? AND asset_id <> ? AND storage_mode = 'collected'
       AND local_state IN ('present', 'invalid') AND local_relative_path <> ''`,
  ).all(projectId, contentHash, assetId);
  for (const { local_relative_path: path, local_state: state } of same) {
    const finalPath = resolvePathWithinRoot(projectRoot, path!);
    if (state === "present" && existsSync(finalPath)) continue;
    const sourcePath = resolvePathWithinRoot(projectRoot, localRelativePath);
    const tempPath = resolvePathWithinRoot(projectRoot, resolveRelativeTempPath(randomUUID(), "restored"));
    try {
      await copyIntoCollectedAsset({ sourcePath, tempPath, finalPath }, { contentHash, byteLength });
    } catch (error) {
      // What was imported is there all the same.
      console.warn("[local-project] A lost sound's file couldn't be put back:", error);
    }
  }
}
