import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import type { ClipRecord } from "@corvane/project-ops";
import { useEffect } from "react";
import { createStore, useStore } from "zustand";

/** "awaited": the hosted service has its file, which comes by itself. "gone": nobody has it. */
type MissingSounds = ReadonlyMap<string, "awaited" | "gone">;

const NONE: MissingSounds = new Map();
const missingSoundsStore = createStore(() => ({ missing: NONE, knownIds: new Set<string>() }));

/** The open project's sounds whose files aren't here, so that nobody hears them. */
export const useMissingSounds = (): MissingSounds => useStore(missingSoundsStore, ({ missing }) => missing);

/**
 * Looks for them when the project opens, when a sound has arrived and when the user comes back to the studio. Also after each
 * change of the clips, while any is missing, since an undo may have brought a file back, and when others have put a new sound
 * into the song.
 */
export function useMissingSoundsLookout(
  projectId: string,
  clips: ReadonlyMap<string, Pick<ClipRecord, "asset">>,
): void {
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
      missingSoundsStore.setState({ missing: NONE, knownIds: new Set() });
    };
  }, [projectId]);
  useEffect(() => {
    let isCurrent = true;
    const { missing, knownIds } = missingSoundsStore.getState();
    const hasNew = clips.values().some(({ asset }) => asset && !knownIds.has(asset.assetId));
    if (missing.size > 0 || hasNew) lookForMissingSounds(projectId, () => isCurrent);
    return () => {
      isCurrent = false;
    };
  }, [projectId, clips]);
}

async function lookForMissingSounds(projectId: string, isWanted: () => boolean): Promise<void> {
  try {
    const assets = (await getLocalProjectBridge()?.listProjectAssets(projectId)) ?? [];
    if (!isWanted()) return;
    const found: MissingSounds = new Map(
      assets
        .filter(({ localState }) => localState !== "present")
        .map(({ assetId, remoteState }) => [assetId, remoteState === "available" ? "awaited" : "gone"]),
    );
    const { missing } = missingSoundsStore.getState();
    const isSame = found.size === missing.size && [...found].every(([id, state]) => missing.get(id) === state);
    missingSoundsStore.setState({
      knownIds: new Set(assets.map(({ assetId }) => assetId)),
      ...(!isSame && { missing: found }),
    });
  } catch (error) {
    pageLogger.debug("[missingSounds] The project's sounds couldn't be listed", error);
  }
}
