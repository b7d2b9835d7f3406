import type { PlaybackPlan, SidecarOfflineAnalysisTarget } from "@corvane/agent/audioEngine";

/** Reduces a plan to what an analysis is about, so that nothing else has to be rendered. */
export function narrowPlan(plan: PlaybackPlan, target: SidecarOfflineAnalysisTarget): PlaybackPlan {
  if (target.kind === "mix") return plan;
  const tracks = plan.tracks.filter(({ trackId }) => trackId === target.trackId);
  return {
    ...plan,
    tracks: tracks.map((track) => ({
      ...track,
      // No other track is left that could have the solo.
      solo: false,
      eventLanes: track.eventLanes.filter(({ clipId }) => target.kind === "track" || clipId === target.clipId),
    })),
    automationLanes: plan.automationLanes?.filter(({ trackId }) => trackId === target.trackId),
  };
}
