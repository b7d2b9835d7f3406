import { existsSync } from "node:fs";
import type { ProjectAsset } from "@corvane/agent";
import { resolvePathWithinRoot, resolveProjectRoot } from "./assetPaths.ts";

/**
 * For the page, which can't play an asset whose file has gone. The store still calls it "present": the file may come back,
 * and until then nothing that needs it is given up. What the hosted service has too is downloaded again.
 */
export function withFileState<Asset extends ProjectAsset>(asset: Asset, projectsBaseDir: string): Asset {
  const { projectId, localRelativePath, localState, remoteState } = asset;
  if (localState !== "present" || remoteState === "available" || !localRelativePath) return asset;
  const path = resolvePathWithinRoot(resolveProjectRoot(projectsBaseDir, projectId), localRelativePath);
  if (existsSync(path)) return asset;
  // A missing file that is said to be uploaded is one that another device has, and would be waited for.
  const isUploadedFromHere = remoteState === "upload_pending" || remoteState === "uploading";
  return { ...asset, localState: isUploadedFromHere ? "deleted" : "missing" };
}
