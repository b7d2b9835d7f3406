import type { GeneratedAssetProvenance, RedactedGeneratedAssetProvenance } from "@corvane/sound-catalog";
import { z } from "zod";
import { channel, idSchema } from "../edge.ts";

/** A copy in the project's folder, or a file elsewhere that is used in place. */
export type AssetStorageMode = "collected" | "referenced";
export type AssetLocalState = "present" | "missing" | "invalid" | "deleted";

/** Where an asset's bytes are on their way to the hosted service. */
export const assetRemoteStateSchema = z.enum([
  "local_only",
  "upload_pending",
  "uploading",
  "available",
  "failed",
  "deleted",
]);
export type AssetRemoteState = z.infer<typeof assetRemoteStateSchema>;

export type StoredAssetProvenance = GeneratedAssetProvenance | RedactedGeneratedAssetProvenance;

/** A media file of a project, with where its bytes are. */
export interface ProjectAsset {
  readonly assetId: string;
  readonly projectId: string;
  readonly contentHash?: string;
  readonly byteLength: number;
  readonly mediaType?: string;
  readonly durationSeconds?: number;
  readonly channels?: number;
  readonly sampleRate?: number;
  readonly generatedProvenance?: StoredAssetProvenance;
  readonly storageMode: AssetStorageMode;
  readonly localRelativePath?: string;
  readonly externalSourcePath?: string;
  readonly remoteStorageKey?: string;
  readonly localState: AssetLocalState;
  readonly remoteState: AssetRemoteState;
  /** The hosted service has never given its file, however often it was asked. The next start asks again. */
  readonly isGivenUp?: true;
  readonly localGcAfter?: number;
  readonly remoteGcAfter?: number;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface ListedProjectAsset extends ProjectAsset {
  /** Whether a chat message or its draft has it attached. */
  readonly chatAttachment?: true;
}

/** How far a project's files are here and on the hosted service. */
export interface ProjectAssetSyncSummary {
  readonly projectId: string;
  /** What the project's own copies take up on this device. */
  readonly localCollectedBytes: number;
  readonly localOnlyCount: number;
  readonly localOnlyBytes: number;
  readonly cloudReadyCount: number;
  readonly cloudReadyBytes: number;
  readonly pendingUploadCount: number;
  readonly activeUploadCount: number;
  readonly pendingDownloadCount: number;
  readonly activeDownloadCount: number;
  readonly failedTransferCount: number;
}

export const assetChannels = {
  getProjectAsset: channel<[projectId: string, assetId: string], ProjectAsset | null>({
    name: "localproject/get-project-asset",
    args: z.tuple([idSchema, idSchema]),
  }),
  listProjectAssets: channel<[projectId: string], ListedProjectAsset[]>({
    name: "localproject/list-project-assets",
    args: z.tuple([idSchema]),
  }),
  getProjectAssetSyncSummary: channel<[projectId: string], ProjectAssetSyncSummary>({
    name: "localproject/get-project-asset-sync-summary",
    args: z.tuple([idSchema]),
  }),
};
