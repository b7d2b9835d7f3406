/*
 * Keeps the sync store informed of one project's sound transfers. Progress passes through a
 * refresher on its way to the store, while a summary is loaded anew once a transfer of this
 * project completes, or when the caller asks through the returned function.
 */
import {
  createAssetTransferRefresher,
  loadAssetSyncSummary,
  subscribeAssetTransfers,
} from "@corvane/page/project/catalog";
import { syncStore } from "@corvane/page/project/sync";

/** Shows how the sounds of the open project are being up- and downloaded, until the signal ends it. */
export function followAssetTransfers(projectId: string, signal: AbortSignal): { refreshSummary(): Promise<void> } {
  const { setProjectAssetSyncSummary, setProjectAssetTransferProgress } = syncStore.getState();

  async function refreshSummary(): Promise<void> {
    const summary = await loadAssetSyncSummary(projectId);
    // Loading may outlast the open project, and a late summary would then replace what the store
    // shows for the next one.
    if (!signal.aborted) setProjectAssetSyncSummary(summary);
  }

  const refresher = createAssetTransferRefresher({
    refreshSummary,
    onProgressSnapshot: setProjectAssetTransferProgress,
  });
  const stop = subscribeAssetTransfers({
    onProgress(progress) {
      // Transfers of other projects are reported here too.
      if (progress.projectId === projectId) refresher.handleProgress(progress);
    },
    onComplete(transfer) {
      setProjectAssetTransferProgress(null);
      if (transfer.projectId === projectId) void refreshSummary();
    },
  });
  // Unsubscribing comes first, so that no event reaches a disposed refresher.
  signal.addEventListener("abort", () => {
    stop();
    refresher.dispose();
  });
  return { refreshSummary };
}
