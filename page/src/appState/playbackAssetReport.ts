import { createEventChannel } from "../store/eventChannel.ts";

/** The sounds that a playback plan had to leave out, and those of them for which there was no room. */
export interface AssetSyncReport {
  readonly projectId: string;
  readonly omittedAssetIds: readonly string[];
  readonly overCapacityAssetIds: readonly string[];
}

const reports = createEventChannel<AssetSyncReport>("playbackAssetsReported");

export const reportPlaybackAssets = reports.emit;
export const onPlaybackAssetsReported = reports.on;
