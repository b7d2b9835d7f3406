import { discoverTrackInstrumentAssets, type TrackRecord } from "@corvane/project-ops";

/** Whether the track's instrument plays a sound of the project's that it didn't have before. */
export const hasNewSample = (before: TrackRecord, after: TrackRecord): boolean => newSamples(before, after).length > 0;

export function newSamples(before: TrackRecord, after: TrackRecord): readonly string[] {
  const known = new Set(samplesOf(before));
  return samplesOf(after).filter((assetId) => !known.has(assetId));
}

const samplesOf = ({ id, instrumentSource }: TrackRecord): readonly string[] =>
  discoverTrackInstrumentAssets(id, instrumentSource).map(({ asset }) => asset.assetId);
