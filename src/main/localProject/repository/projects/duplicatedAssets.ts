import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { copyIntoCollectedAsset } from "../../assetFiles/assetFileStore.ts";
import {
  inferExtensionFromPath,
  resolveCollectedAssetPath,
  resolveProjectRoot,
  resolveRelativeCollectedAssetPath,
  resolveTempPath,
} from "../../assetFiles/assetPaths.ts";
import type { NewProjectAsset } from "../assets/newProjectAsset.ts";
import type { ProjectAssetRow } from "../records/projectAsset.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/**
 * Copies the files of a project into a new one and answers the assets to record there. What only a chat's attachment
 * needs stays behind with the chat, and a file that has gone keeps nobody from a copy of the rest.
 */
export async function copyCollectedAssetsForDuplicate(
  store: LocalProjectStore,
  sourceProjectId: string,
  targetProjectId: string,
  isWanted: (assetId: string, isAttachment: boolean) => boolean,
): Promise<NewProjectAsset[]> {
  const sourceRoot = resolveProjectRoot(store.projectsBaseDir, sourceProjectId);
  const targetRoot = resolveProjectRoot(store.projectsBaseDir, targetProjectId);
  const copied: NewProjectAsset[] = [];
  for (const asset of listCollectedAssets(store, sourceProjectId)) {
    if (!isWanted(asset.asset_id, asset.is_attachment === 1)) continue;
    const extension = inferExtensionFromPath(asset.local_relative_path);
    const file = [asset.asset_id, asset.content_hash, extension] as const;
    const sourcePath = resolveCollectedAssetPath(sourceRoot, ...file);
    if (!existsSync(sourcePath)) continue;
    await copyIntoCollectedAsset({
      sourcePath,
      tempPath: resolveTempPath(targetRoot, randomUUID(), `dup-${asset.asset_id}.${extension}`),
      finalPath: resolveCollectedAssetPath(targetRoot, ...file),
    });
    copied.push({ ...asset, local_relative_path: resolveRelativeCollectedAssetPath(...file) });
  }
  return copied;
}

type CollectedAssetRow = ProjectAssetRow & {
  readonly content_hash: string;
  readonly local_relative_path: string;
  readonly is_attachment: 0 | 1;
};

/** With the provenance as it is stored: that of another build must not keep a project from being copied. */
function listCollectedAssets(store: LocalProjectStore, projectId: string): CollectedAssetRow[] {
  const query = statement<CollectedAssetRow>(
    store,
    `SELECT *, EXISTS (
         SELECT 1 FROM chat_attachments AS hold
         WHERE hold.project_id = asset.project_id AND hold.asset_id = asset.asset_id
       ) AS is_attachment
     FROM project_assets AS asset
     WHERE project_id = ? AND storage_mode = 'collected' AND local_state = 'present'
       AND content_hash <> '' AND local_relative_path <> ''
     ORDER BY created_at, rowid`,
  );
  return query.all(projectId);
}
