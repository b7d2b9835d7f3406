import type { PlaybackPlan, SidecarOfflineAnalysisTarget } from "@corvane/agent/audioEngine";

/** The part of a plan that an analysis is about, so that nothing else has to be rendered. */
export function narrowPlan(plan: PlaybackPlan, target: SidecarOfflineAnalysisTarget): PlaybackPlan {
  if (target.kind === "mix") return plan;
  const tracks = plan.tracks.filter(({ trackId }) => trackId === target.trackId);
  return {
    ...plan,
    tracks: tracks.map((track) => ({
      ...track,
      // Whatever else has the solo isn't there.
      solo: false,
      eventLanes: track.eventLanes.filter(({ clipId }) => target.kind === "track" || clipId === target.clipId),
    })),
    automationLanes: plan.automationLanes?.filter(({ trackId }) => trackId === target.trackId),
  };
}
