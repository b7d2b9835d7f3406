import type { AssetTransferRow } from "./records/assetTransfer.ts";
import type { LocalProjectStore } from "./store.ts";

// The upload queue's part that others write, each within the caller's transaction.

export interface UploadTransferInput {
  readonly projectId: string;
  readonly assetId: string;
  /** Otherwise a random one. */
  readonly transferId?: string;
  readonly tempRelativePath: string | null;
  readonly finalRelativePath: string;
  readonly now: number;
}

/** Queues an asset that has no upload row yet. */
export function insertUploadTransferTx(_store: LocalProjectStore, _input: UploadTransferInput): void {
  throw new Error("not built yet");
}

/** Queues assets that were to stay on this device until now, in the order given. */
export function promoteLocalOnlyAssetUploadsTx(
  _store: LocalProjectStore,
  _projectId: string,
  _assets: readonly { readonly assetId: string; readonly localRelativePath: string }[],
  _now: number,
): void {
  throw new Error("not built yet");
}

/** Gives failed uploads all their tries again. Answers how many. */
export function resetFailedUploadTransfers(
  _store: LocalProjectStore,
  _transfers: readonly Pick<AssetTransferRow, "id" | "project_id" | "asset_id">[],
  _now: number,
): number {
  throw new Error("not built yet");
}
