import { masterVolumeDbToGain } from "@corvane/project-ops";
import type { DesiredPlaybackRuntime } from "../../plans/index.ts";
import type { TrackSyncRequest } from "../playbackBridge.ts";

type LiveParameters = Pick<DesiredPlaybackRuntime, "projectId" | "trackParams" | "masterVolumeDb">;

/** The request with the controls as they are by now: a preparation takes time, and they are turned meanwhile. */
export function withLiveParameters(request: TrackSyncRequest, desired: LiveParameters | null): TrackSyncRequest {
  if (!desired?.projectId) return request;
  return {
    ...request,
    masterGain: request.masterGain ?? masterVolumeDbToGain(desired.masterVolumeDb),
    routings: request.routings.map((routing) => {
      const live = desired.trackParams(routing.trackId);
      if (!live) return routing;
      const { volume, pan, muted, solo, effects } = live;
      return { ...routing, gain: volume, pan, mute: muted, solo, effects };
    }),
  };
}
