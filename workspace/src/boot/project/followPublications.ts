import { errorMessageOf, pageLogger } from "@corvane/page/log";
import { projectStore } from "@corvane/page/project/catalog";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { getPublicationCoordinator, type PublicationResult } from "@corvane/page/project/sync";

/** Publications wait for their sounds to be uploaded. Whenever one has been, or couldn't be, they are looked at again. */
export function followPublications(): () => void {
  const bridge = getLocalProjectBridge();
  const coordinator = getPublicationCoordinator();
  if (!bridge || !coordinator) return () => {};

  async function apply(step: Promise<PublicationResult | null>): Promise<void> {
    try {
      const result = await step;
      if (result) await projectStore.getState().applyPublicationRecoveryResult(result);
    } catch (error) {
      const reason = errorMessageOf(error, "unknown error");
      pageLogger.warn("[ProjectResourceManager] Failed to apply publication recovery result", reason);
    }
  }
  const stops = [
    bridge.onAssetTransferComplete(
      ({ projectId }) => void apply(coordinator.resumePublicationAfterUploads({ projectId, finalizeWhenReady: true })),
    ),
    bridge.onAssetTransferProgress((transfer) => {
      if (transfer.transferState === "failed") void apply(coordinator.blockPublicationOnFailedUpload(transfer));
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
