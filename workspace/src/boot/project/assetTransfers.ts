import type { AssetTransferProgress } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { getProjectSyncCoordinator, syncStore } from "@corvane/page/project/sync";

const REFRESH_PAUSE_MS = 2000;

/** Shows how the sounds of the open project are being up- and downloaded, until the signal ends it. */
export function followAssetTransfers(projectId: string, signal: AbortSignal): { refreshSummary(): Promise<void> } {
  const bridge = getLocalProjectBridge();
  const { setProjectAssetSyncSummary, setProjectAssetTransferProgress } = syncStore.getState();
  const seenActive = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function refreshSummary(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    const summary = await bridge?.getProjectAssetSyncSummary(projectId).catch((error) => {
      pageLogger.warn("[assetTransferSync] Failed to load asset sync summary:", error);
      return null;
    });
    if (!signal.aborted) setProjectAssetSyncSummary(summary ?? null);
  }

  /** The first and the last word of a transfer are shown at once, what lies between now and then. */
  function followProgress(progress: AssetTransferProgress): void {
    if (progress.projectId !== projectId) return;
    const { assetId, direction, transferState } = progress;
    const key = `${assetId}:${direction}`;
    const isFirst = transferState === "active" && !seenActive.has(key);
    if (transferState === "active") seenActive.add(key);
    if (transferState === "completed") seenActive.delete(key);
    setProjectAssetTransferProgress(transferState === "completed" ? null : progress);
    if (isFirst || transferState === "completed") void refreshSummary();
    else timer ??= setTimeout(refreshSummary, REFRESH_PAUSE_MS);
  }

  const stops = [
    bridge?.onAssetTransferProgress(followProgress),
    bridge?.onAssetTransferComplete((transfer) => {
      setProjectAssetTransferProgress(null);
      if (transfer.projectId !== projectId) return;
      void refreshSummary();
      getProjectSyncCoordinator().kickDrain(projectId);
    }),
  ];
  signal.addEventListener("abort", () => {
    clearTimeout(timer);
    for (const stop of stops) stop?.();
  });
  return { refreshSummary };
}
