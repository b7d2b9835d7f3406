import { createHash } from "node:crypto";
import { mkdir, open, rm } from "node:fs/promises";
import { dirname } from "node:path";
import type { AssetApiClient, AssetDownloadAuthorization } from "../assets/index.ts";
import { finalizeTempFile } from "../localProject/assetFiles/assetFileStore.ts";
import {
  resolvePathWithinRoot,
  resolveRelativeCollectedAssetPath,
  resolveRelativeTempPath,
} from "../localProject/assetFiles/assetPaths.ts";
import type { ClaimedAssetTransfer } from "../localProject/repository/assets/assetTransferClaims.ts";
import { untilAborted } from "./transferErrors.ts";

interface AssetDownload {
  readonly transfer: ClaimedAssetTransfer;
  readonly projectRoot: string;
  readonly apiClient: AssetApiClient;
  readonly signal: AbortSignal;
  /** Both are relative to the project's folder. */
  readonly onPlaced: (tempRelativePath: string, finalRelativePath: string) => void;
  readonly onProgress: (bytesTransferred: number) => void;
}

interface DownloadedAsset extends Pick<AssetDownloadAuthorization, "generatedProvenance" | "objectKey"> {
  readonly finalRelativePath: string;
}

/** Brings an asset's file from the hosted service to its place. Whatever happens, nothing else is left of it. */
export async function downloadAsset(download: AssetDownload): Promise<DownloadedAsset> {
  const { transfer, projectRoot, apiClient, signal, onPlaced, onProgress } = download;
  const { id, projectId, assetId, contentHash, byteLength } = transfer;
  const finalRelativePath =
    transfer.localRelativePath || resolveRelativeCollectedAssetPath(assetId, contentHash, "bin");
  const tempRelativePath = resolveRelativeTempPath(id, `${assetId}.download.part`);
  const finalPath = resolvePathWithinRoot(projectRoot, finalRelativePath);
  const tempPath = resolvePathWithinRoot(projectRoot, tempRelativePath);
  if (!apiClient.getAuthToken()) throw new Error("auth_required");
  onPlaced(tempRelativePath, finalRelativePath);

  const authorization = await untilAborted(signal, apiClient.authorizeProjectAssetDownload(projectId, assetId));
  const { signedUrl, generatedProvenance, objectKey } = authorization;
  if (authorization.contentHash !== contentHash || Number(authorization.byteLength) !== byteLength) {
    throw new Error(`Download authorization metadata mismatch for ${assetId}`);
  }
  try {
    await mkdir(dirname(tempPath), { recursive: true });
    await downloadAndVerify(signedUrl, tempPath, { contentHash, byteLength }, onProgress, signal);
    await finalizeTempFile({ tempPath, finalPath, expectedHash: contentHash, expectedByteLength: byteLength });
  } finally {
    await rm(dirname(tempPath), { recursive: true, force: true }).catch(() => {});
  }
  return { finalRelativePath, generatedProvenance, objectKey };
}

async function downloadAndVerify(
  signedUrl: string,
  path: string,
  expected: Pick<ClaimedAssetTransfer, "contentHash" | "byteLength">,
  onProgress: (bytesTransferred: number) => void,
  signal: AbortSignal,
): Promise<void> {
  const response = await fetch(signedUrl, { signal });
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    throw new Error(`Asset download failed: ${response.status}`);
  }
  const hash = createHash("sha256");
  let byteLength = 0;
  {
    await using file = await open(path, "w", 0o600);
    for await (const chunk of response.body) {
      await file.writeFile(chunk);
      hash.update(chunk);
      byteLength += chunk.byteLength;
      onProgress(byteLength);
    }
  }
  const contentHash = hash.digest("hex");
  if (contentHash !== expected.contentHash) {
    throw new Error(`Downloaded asset hash mismatch: expected ${expected.contentHash}, got ${contentHash}`);
  }
  if (byteLength !== expected.byteLength) {
    throw new Error(`Downloaded asset byte length mismatch: expected ${expected.byteLength}, got ${byteLength}`);
  }
}
