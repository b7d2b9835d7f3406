/*
 * Fetches one asset's file through a signed URL into a part file and puts it in its place once
 * hash and length fit. The store learns both paths first, then the service's authorization is
 * compared with the transfer, and only then do bytes flow. A part file left by a broken connection
 * is continued, while other failures during the fetch or the placing remove it. Progress goes back
 * through callbacks, and the errors' wording matters to the worker, which sorts some of them by
 * their text.
 */
import { createHash } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { mkdir, open, rm } from "node:fs/promises";
import { dirname } from "node:path";
import type { AssetApiClient, AssetDownloadAuthorization } from "../assets/index.ts";
import { finalizeTempFile, statRegularFile } from "../localProject/assetFiles/assetFileStore.ts";
import {
  resolvePathWithinRoot,
  resolveRelativeCollectedAssetPath,
  resolveRelativeTempPath,
} from "../localProject/assetFiles/assetPaths.ts";
import type { ClaimedAssetTransfer } from "../localProject/repository/assets/assetTransferClaims.ts";
import { isConnectionFailure, untilAborted } from "./transferErrors.ts";

interface AssetDownload {
  readonly transfer: ClaimedAssetTransfer;
  readonly projectRoot: string;
  readonly apiClient: AssetApiClient;
  readonly signal: AbortSignal;
  /** Both are relative to the project's folder. */
  readonly onPlaced: (tempRelativePath: string, finalRelativePath: string) => void;
  readonly onProgress: (bytesTransferred: number) => void;
  /** More of the file is here than an earlier attempt had left. */
  readonly onAdvanced: () => void;
}

interface DownloadedAsset extends Pick<AssetDownloadAuthorization, "generatedProvenance" | "objectKey"> {
  readonly finalRelativePath: string;
}

/**
 * Brings an asset's file from the hosted service to its place. Nothing else is left of it, unless the connection broke:
 * the next attempt goes on there, or a long recording would never arrive on a line that can't hold for all of it.
 */
export async function downloadAsset(download: AssetDownload): Promise<DownloadedAsset> {
  const { transfer, projectRoot, apiClient, signal, onPlaced } = download;
  const { id, projectId, assetId, contentHash, byteLength } = transfer;
  const finalRelativePath =
    transfer.localRelativePath || resolveRelativeCollectedAssetPath(assetId, contentHash, "bin");
  // The path depends on the transfer's id, so a later attempt of the same transfer finds its part
  // again.
  const tempRelativePath = resolveRelativeTempPath(id, `${assetId}.download.part`);
  const finalPath = resolvePathWithinRoot(projectRoot, finalRelativePath);
  const tempPath = resolvePathWithinRoot(projectRoot, tempRelativePath);
  // The worker looks for this very text and pauses the transfer without counting an attempt.
  if (!apiClient.getAuthToken()) throw new Error("auth_required");
  // Must come before anything is written: after an interrupted run, the worker finds the leftover
  // folder by this recorded path.
  onPlaced(tempRelativePath, finalRelativePath);

  const authorization = await untilAborted(signal, apiClient.authorizeProjectAssetDownload(projectId, assetId));
  const { signedUrl, generatedProvenance, objectKey } = authorization;
  if (authorization.contentHash !== contentHash || Number(authorization.byteLength) !== byteLength) {
    throw new Error(`Download authorization metadata mismatch for ${assetId}`);
  }
  // Takes the whole temp folder. Its own failure is swallowed, or it would hide the real error or
  // spoil a finished download.
  const removePart = () => rm(dirname(tempPath), { recursive: true, force: true }).catch(() => {});
  try {
    await mkdir(dirname(tempPath), { recursive: true });
    await downloadAndVerify(signedUrl, tempPath, download);
    await finalizeTempFile({ tempPath, finalPath, expectedHash: contentHash, expectedByteLength: byteLength });
  } catch (error) {
    if (!isConnectionFailure(error)) await removePart();
    throw error;
  }
  await removePart();
  return { finalRelativePath, generatedProvenance, objectKey };
}

async function downloadAndVerify(
  signedUrl: string,
  path: string,
  { transfer: expected, onProgress, onAdvanced, signal }: AssetDownload,
): Promise<void> {
  const earlierLength = existsSync(path) ? statRegularFile(path).byteLength : 0;
  const response = await fetch(signedUrl, {
    signal,
    ...(earlierLength > 0 && { headers: { Range: `bytes=${earlierLength}-` } }),
  });
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    throw new Error(`Asset download failed: ${response.status}`);
  }
  const hash = createHash("sha256");
  let byteLength = 0;
  // Only 206 continues the part. With any other success the file comes from its start, so "w"
  // empties the part and counting begins at 0.
  const isContinued = response.status === 206;
  if (isContinued) {
    // The digest must cover the whole file, so the bytes already here are hashed before the new
    // ones.
    for await (const chunk of createReadStream(path)) hash.update(chunk);
    byteLength = earlierLength;
  }
  {
    await using file = await open(path, isContinued ? "a" : "w", 0o600);
    for await (const chunk of response.body) {
      await file.writeFile(chunk);
      hash.update(chunk);
      byteLength += chunk.byteLength;
      onProgress(byteLength);
      // With 600 bytes left earlier, a first chunk of 100 counts as an advance after a 206 (700),
      // but not after a 200 (100).
      if (byteLength > earlierLength) onAdvanced();
    }
  }
  const contentHash = hash.digest("hex");
  // "hash" in this message makes the worker record the failure of a generated asset as one of the
  // hash.
  if (contentHash !== expected.contentHash) {
    throw new Error(`Downloaded asset hash mismatch: expected ${expected.contentHash}, got ${contentHash}`);
  }
  if (byteLength !== expected.byteLength) {
    throw new Error(`Downloaded asset byte length mismatch: expected ${expected.byteLength}, got ${byteLength}`);
  }
}
