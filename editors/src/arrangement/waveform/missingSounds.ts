import { onPlaybackAssetsReported } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import type { ClipRecord } from "@corvane/project-ops";
import { useEffect, useRef } from "react";
import { createStore, useStore } from "zustand";

/** Neither can be heard. "awaited": the hosted service has its file, which comes by itself. "gone": it won't come. */
export type MissingSound = "awaited" | "gone";
type MissingSounds = ReadonlyMap<string, MissingSound>;

const NONE: MissingSounds = new Map();
const missingSoundsStore = createStore(() => ({ missing: NONE }));

/** The open project's sounds whose files aren't here, so that nobody hears them. */
export const useMissingSounds = (): MissingSounds => useStore(missingSoundsStore, ({ missing }) => missing);

/**
 * Looks for them when the project opens, when a sound has arrived or was given up, when the user comes back to the studio,
 * and when playback has missed one or may have found it again. Also after each change of the clips, while any is missing,
 * since an undo may have brought a file back, and when others have put a new sound into the song.
 */
export function useMissingSoundsLookout(
  projectId: string,
  clips: ReadonlyMap<string, Pick<ClipRecord, "asset">>,
): void {
  const knownIds = useRef<ReadonlySet<string>>(new Set());
  useEffect(() => {
    let isOpen = true;
    const look = () => lookForMissingSounds(projectId, () => isOpen);
    look();
    const bridge = getLocalProjectBridge();
    const stops = [
      bridge?.onAssetTransferComplete(look),
      bridge?.onAssetTransferProgress(({ transferState }) => {
        if (transferState === "failed") look();
      }),
      onPlaybackAssetsReported(({ omittedAssetIds }) => {
        if (omittedAssetIds.length > 0 || missingSoundsStore.getState().missing.size > 0) look();
      }),
    ];
    window.addEventListener("focus", look);
    return () => {
      isOpen = false;
      for (const stop of stops) stop?.();
      window.removeEventListener("focus", look);
      missingSoundsStore.setState({ missing: NONE });
    };
  }, [projectId]);
  useEffect(() => {
    let isCurrent = true;
    const soundIds = new Set(clips.values().flatMap(({ asset }) => (asset ? [asset.assetId] : [])));
    const hasNew = !soundIds.isSubsetOf(knownIds.current);
    knownIds.current = soundIds;
    if (hasNew || missingSoundsStore.getState().missing.size > 0) lookForMissingSounds(projectId, () => isCurrent);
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
        .map(({ assetId, remoteState, isGivenUp }) => {
          return [assetId, remoteState === "available" && !isGivenUp ? "awaited" : "gone"];
        }),
    );
    const { missing } = missingSoundsStore.getState();
    const isSame = found.size === missing.size && [...found].every(([id, state]) => missing.get(id) === state);
    if (!isSame) missingSoundsStore.setState({ missing: found });
  } catch (error) {
    pageLogger.debug("[missingSounds] The project's sounds couldn't be listed", error);
  }
}
