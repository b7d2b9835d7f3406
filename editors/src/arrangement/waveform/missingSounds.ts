import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { useEffect } from "react";
import { createStore, useStore } from "zustand";

const NONE: ReadonlySet<string> = new Set();
const missingSoundsStore = createStore(() => ({ assetIds: NONE }));

/** The open project's sounds whose files are gone, so that nobody hears them. */
export const useMissingSounds = (): ReadonlySet<string> => useStore(missingSoundsStore, ({ assetIds }) => assetIds);

/**
 * Looks for them when the project opens, when a sound has arrived and when the user comes back to the studio. While any
 * is missing, also after each change of the clips: an undo may have brought a file back.
 */
export function useMissingSoundsLookout(projectId: string, clips: unknown): void {
  useEffect(() => {
    let isOpen = true;
    const look = () => lookForMissingSounds(projectId, () => isOpen);
    look();
    const stopListening = getLocalProjectBridge()?.onAssetTransferComplete(look);
    window.addEventListener("focus", look);
    return () => {
      isOpen = false;
      stopListening?.();
      window.removeEventListener("focus", look);
      missingSoundsStore.setState({ assetIds: NONE });
    };
  }, [projectId]);
  useEffect(() => {
    let isCurrent = true;
    if (missingSoundsStore.getState().assetIds.size > 0) lookForMissingSounds(projectId, () => isCurrent);
    return () => {
      isCurrent = false;
    };
  }, [projectId, clips]);
}

async function lookForMissingSounds(projectId: string, isWanted: () => boolean): Promise<void> {
  try {
    const assets = (await getLocalProjectBridge()?.listProjectAssets(projectId)) ?? [];
    if (!isWanted()) return;
    // What the service has is on its way.
    const missing = assets.filter(
      ({ localState, remoteState }) => localState !== "present" && remoteState !== "available",
    );
    const { assetIds } = missingSoundsStore.getState();
    if (missing.length === assetIds.size && missing.every(({ assetId }) => assetIds.has(assetId))) return;
    missingSoundsStore.setState({ assetIds: new Set(missing.map(({ assetId }) => assetId)) });
  } catch (error) {
    pageLogger.debug("[missingSounds] The project's sounds couldn't be listed", error);
  }
}
