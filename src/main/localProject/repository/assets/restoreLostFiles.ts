import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import type { ProjectAsset } from "@corvane/agent";
import { usedProjectAssets } from "@corvane/project-ops";
import { copyIntoCollectedAsset } from "../../assetFiles/assetFileStore.ts";
import {
  resolvePathWithinRoot,
  resolveProjectRoot,
  resolveRelativeCollectedAssetPath,
  resolveRelativeTempPath,
} from "../../assetFiles/assetPaths.ts";
import { readProjectState } from "../projectStateRows.ts";
import type { ProjectAssetRow } from "../records/projectAsset.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { recordReferencedAssets } from "./referencedAssetRecords.ts";

/**
 * The project's other sounds that were made from the same file, and have lost theirs or never got it from another device,
 * get it: whoever misses a sound imports its file once more, and all clips that were cut from it play again.
 */
export async function restoreLostFiles(store: LocalProjectStore, imported: ProjectAsset): Promise<void> {
  const { projectId, assetId, contentHash, byteLength, localRelativePath } = imported;
  if (!contentHash || !localRelativePath) return;
  recordPlayed(store, projectId, contentHash);
  const projectRoot = resolveProjectRoot(store.projectsBaseDir, projectId);
  const same = statement<Pick<ProjectAssetRow, "asset_id" | "local_relative_path" | "local_state">>(
    store,
    `SELECT asset_id, local_relative_path, local_state FROM project_assets
     WHERE project_id = ? AND content_hash = ? AND asset_id <> ? AND storage_mode = 'collected'
       AND (local_state = 'missing' OR local_state IN ('present', 'invalid') AND local_relative_path <> '')`,
  ).all(projectId, contentHash, assetId);
  for (const { asset_id: lostId, local_relative_path: knownPath, local_state: state } of same) {
    const path = knownPath || resolveRelativeCollectedAssetPath(lostId, contentHash, "bin");
    const finalPath = resolvePathWithinRoot(projectRoot, path);
    if (state === "present" && existsSync(finalPath)) continue;
    const sourcePath = resolvePathWithinRoot(projectRoot, localRelativePath);
    const tempPath = resolvePathWithinRoot(projectRoot, resolveRelativeTempPath(randomUUID(), "restored"));
    try {
      await copyIntoCollectedAsset({ sourcePath, tempPath, finalPath }, { contentHash, byteLength });
      if (state === "missing") markArrived(store, projectId, lostId, path);
    } catch (error) {
      // What was imported is there all the same.
      console.warn("[local-project] A lost sound's file couldn't be put back:", error);
    }
  }
}

/** A copy of a project has no record of the sounds that had lost their files when it was made. */
function recordPlayed(store: LocalProjectStore, projectId: string, contentHash: string): void {
  const snapshot = readProjectState(store, projectId)?.workingSnapshot;
  if (!snapshot) return;
  const played = [...usedProjectAssets(snapshot)].filter(({ asset }) => asset.contentHash === contentHash);
  const assetIds = played.map(({ asset }) => asset.assetId);
  inTransaction(store, () => recordReferencedAssets(store, snapshot, assetIds, Date.now()));
}

/** As if it had been downloaded. */
function markArrived(store: LocalProjectStore, projectId: string, assetId: string, path: string): void {
  inTransaction(store, () => {
    const now = Date.now();
    statement(
      store,
      `UPDATE project_assets SET local_state = 'present', local_relative_path = ?, updated_at = ?
       WHERE project_id = ? AND asset_id = ?`,
    ).run(path, now, projectId, assetId);
    statement(
      store,
      `UPDATE asset_transfers SET state = 'completed', next_attempt_at = NULL, last_error = NULL, updated_at = ?
       WHERE project_id = ? AND asset_id = ? AND direction = 'download'`,
    ).run(now, projectId, assetId);
  });
}
