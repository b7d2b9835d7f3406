import { discoverTrackInstrumentAssets, type TrackRecord } from "@corvane/project-ops";

/** Whether the track's instrument plays a sound of the project's that it didn't have before. */
export function hasNewSample(before: TrackRecord, after: TrackRecord): boolean {
  const [known, later] = [before, after].map(({ id, instrumentSource }) =>
    discoverTrackInstrumentAssets(id, instrumentSource).map(({ asset }) => asset.assetId),
  );
  return later!.some((assetId) => !known!.includes(assetId));
}
