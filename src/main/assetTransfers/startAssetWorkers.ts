/*
 * Keeps the running transfer worker and collection worker in two module variables, and wires them
 * to the local store, the service client and the windows. The client is fetched when a worker is
 * started, so it has to be set up by then. Each stop function forgets its worker before waiting
 * for it to end.
 */
import { type EdgeEventSpec, sendEdgeEvent } from "@corvane/agent";
import type { Desktop } from "@corvane/desktop";
import { getAssetApiClient } from "../assets/index.ts";
import { chatListeningCacheDir, removeListeningCacheFiles } from "../chatAttachments/listeningCache.ts";
import { getLocalProjectRepository, getUserDataDirectory } from "../localProject/index.ts";
import { AssetGcWorker } from "./assetGcWorker.ts";
import { AssetTransferWorker } from "./assetTransferWorker.ts";

let transferWorker: AssetTransferWorker | null = null;
let gcWorker: AssetGcWorker | null = null;

/** None before start-up has got there, and after shutdown. */
export const getAssetTransferWorker = (): AssetTransferWorker | null => transferWorker;

export function startAssetTransfers(desktop: Pick<Desktop, "windows">): void {
  const worker = new AssetTransferWorker({
    getRepository: getLocalProjectRepository,
    apiClient: getAssetApiClient(),
    tellPages: <Payload>(event: EdgeEventSpec<Payload>, payload: Payload) => {
      for (const window of desktop.windows()) if (!window.isDestroyed()) sendEdgeEvent(window.page, event, payload);
    },
  });
  transferWorker = worker;
  // The callback holds this worker itself, not the variable, which becomes null on stopping.
  getLocalProjectRepository().fetchAssetsWith((projectId, assetId) => worker.fetchAsset(projectId, assetId));
  worker.start();
}

export async function stopAssetTransfers(): Promise<void> {
  const worker = transferWorker;
  // Cleared before the wait, so that nobody gets a worker that is stopping, and a second call
  // returns without stopping it twice.
  transferWorker = null;
  await worker?.stop();
}

export function startAssetGc(): void {
  gcWorker = new AssetGcWorker({
    getRepository: getLocalProjectRepository,
    apiClient: getAssetApiClient(),
    removeDerivedFiles: (assetId) => removeListeningCacheFiles(chatListeningCacheDir(getUserDataDirectory()), assetId),
  });
  gcWorker.start();
}

export async function stopAssetGc(): Promise<void> {
  const worker = gcWorker;
  gcWorker = null;
  await worker?.stop();
}
