import { isNonEmptyText } from "@corvane/sound-catalog";
import type { AssetApiClient } from "../assets/index.ts";
import { computeContentHash, statRegularFile } from "../localProject/assetFiles/assetFileStore.ts";
import { resolvePathWithinRoot } from "../localProject/assetFiles/assetPaths.ts";
import type { ClaimedAssetTransfer } from "../localProject/repository/assets/assetTransferClaims.ts";
import { getErrorStatus, isFailedResumption, untilAborted } from "./transferErrors.ts";
import type { UploadWithTus } from "./tusUpload.ts";

const DEFAULT_CHUNK_BYTES = 6 * 1024 * 1024;

interface AssetUpload {
  readonly transfer: ClaimedAssetTransfer;
  readonly projectRoot: string;
  readonly apiClient: AssetApiClient;
  readonly uploadWithTus: UploadWithTus;
  readonly signal: AbortSignal;
  readonly onProgress: (bytesTransferred: number) => void;
  readonly onUploadUrlAvailable: (uploadUrl: string) => void;
  readonly onChunkArrived: () => void;
}

/** Brings an asset's file to the hosted service, unless it is there already. Answers the name that it has there. */
export async function uploadAsset(upload: AssetUpload): Promise<string> {
  const { transfer, projectRoot, apiClient, signal, onProgress, onUploadUrlAvailable, onChunkArrived } = upload;
  const { projectId, assetId, contentHash, byteLength, resumableUploadId } = transfer;
  const sourcePath = resolvePathWithinRoot(projectRoot, transfer.localRelativePath ?? "");
  if (!apiClient.getAuthToken()) throw new Error("auth_required");
  if (statRegularFile(sourcePath).byteLength !== byteLength) {
    throw new Error(`Asset byte length mismatch for ${assetId}`);
  }
  if ((await computeContentHash(sourcePath)) !== contentHash) throw new Error(`Asset hash mismatch for ${assetId}`);

  const { mediaType, durationSeconds, channels, sampleRate } = transfer;
  const provenance = sentProvenance(transfer);
  const reservation = await untilAborted(
    signal,
    apiClient.reserveProjectAsset(projectId, assetId, {
      contentHash,
      byteLength,
      mediaType,
      durationSeconds,
      channels,
      sampleRate,
      ...provenance,
    }),
  );
  const { state, objectKey, upload: target } = reservation;
  if (state === "available") return objectKey;
  if (!target?.endpoint) throw new Error("Asset reservation did not return a TUS endpoint");

  const authToken = apiClient.getAuthToken();
  if (!authToken) throw new Error("auth_required");
  const { endpoint } = target;
  const send = (uploadUrl?: string) =>
    upload.uploadWithTus({
      sourcePath,
      endpoint,
      uploadUrl,
      chunkSize: target.chunkSize ?? DEFAULT_CHUNK_BYTES,
      uploadSize: byteLength,
      metadata: textsOf(target.metadata),
      authToken,
      onProgress,
      onUploadUrlAvailable,
      onChunkArrived,
      signal,
    });
  try {
    await send(resumableUploadId).catch((error) => {
      if (!resumableUploadId || !isLeftBehind(resumableUploadId, endpoint, error)) throw error;
      return send();
    });
  } catch (error) {
    // The file is there already: whether it is the right one shows next.
    if (getErrorStatus(error) !== 409) throw error;
  }
  const { generatedProvenanceSource } = provenance;
  const finalization = { objectKey, contentHash, byteLength, generatedProvenanceSource };
  await untilAborted(signal, apiClient.finalizeProjectAsset(projectId, assetId, finalization));
  return objectKey;
}

/** Whether the upload began where the service was before it moved: nothing that has arrived there can be gone on with. */
const isLeftBehind = (uploadUrl: string, endpoint: string, error: unknown): boolean =>
  isFailedResumption(error) && new URL(uploadUrl).origin !== new URL(endpoint).origin;

/**
 * A generated sound that is here without its prompt is sent with the place where the service finds it. One that came with
 * a bundle has no such place, and goes without: nobody could ever supply it.
 */
function sentProvenance({ generatedProvenance, generatedProvenanceSource }: ClaimedAssetTransfer) {
  if (generatedProvenance && "prompt" in generatedProvenance) return { generatedProvenance };
  return generatedProvenanceSource ? { generatedProvenanceSource } : {};
}

const textsOf = (metadata: Readonly<Record<string, unknown>> = {}): Record<string, string> =>
  Object.fromEntries(Object.entries(metadata).filter((entry): entry is [string, string] => isNonEmptyText(entry[1])));
