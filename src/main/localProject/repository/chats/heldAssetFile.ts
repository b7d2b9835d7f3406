/*
 * Decides whether an asset's file can be used: its row has to allow it first, then the disk has to
 * confirm it. Presence is derived from the path, so the two answers follow the same rules.
 */
import { statSync } from "node:fs";
import { resolvePathWithinRoot, resolveProjectRoot } from "../../assetFiles/assetPaths.ts";
import type { ProjectAssetRow } from "../records/projectAsset.ts";
import type { LocalProjectStore } from "../store.ts";

/** The path of a held asset's file, or null when it isn't there or is about to be deleted. */
export function presentAssetPath(store: LocalProjectStore, asset: ProjectAssetRow | undefined): string | null {
  const isCollected = asset?.storage_mode === "collected" && asset.local_state === "present";
  if (!isCollected || asset.local_gc_claim_id || !asset.local_relative_path) return null;
  try {
    const projectRoot = resolveProjectRoot(store.projectsBaseDir, asset.project_id);
    const path = resolvePathWithinRoot(projectRoot, asset.local_relative_path);
    // `statSync` throws for a missing file, so the catch below is the usual way to null. A
    // directory at the path gives null too.
    return statSync(path).isFile() ? path : null;
  } catch {
    return null;
  }
}

export function assetIsPresent(store: LocalProjectStore, asset: ProjectAssetRow | undefined): boolean {
  return presentAssetPath(store, asset) !== null;
}
