import type { PlaybackPlanBuildResult } from "../../plans/build/buildPlaybackPlanFromProject.ts";

/** A track that the host's plan doesn't play, or not as a whole. */
export interface PendingPlaybackTrack {
  readonly trackId: string;
  readonly projectId: string;
  readonly cause: "user-sample-unavailable" | "sampler-loading";
  /** The user's own samples that are missing. */
  readonly assetIds: readonly string[];
}

export function pendingTracksOf(
  projectId: string,
  { unavailableUserSampleTrackIds, unreadySamplerTrackIds }: PlaybackPlanBuildResult,
): readonly PendingPlaybackTrack[] {
  const missing = [...unavailableUserSampleTrackIds];
  const incomplete = missing.flatMap(([, trackIds]) => trackIds);
  return [...new Set([...incomplete, ...unreadySamplerTrackIds])].map((trackId) => ({
    trackId,
    projectId,
    cause: unreadySamplerTrackIds.includes(trackId) ? "sampler-loading" : "user-sample-unavailable",
    assetIds: missing.flatMap(([assetId, trackIds]) => (trackIds.includes(trackId) ? assetId : [])),
  }));
}
