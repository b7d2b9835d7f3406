import { masterVolumeDbToGain } from "@corvane/project-ops";
import type { TrackPlaybackParams } from "../../plans/index.ts";
import type { TrackSyncRequest } from "../playbackBridge.ts";

/** How the project is to sound at this moment, with what a hand holds. */
export interface DesiredRuntime {
  readonly projectId: string | null;
  trackParams(trackId: string): TrackPlaybackParams | null | undefined;
  readonly masterVolumeDb: number;
  readonly tempoBpm?: number;
}

/** A preparation takes time, and controls are turned meanwhile. */
export function withLiveParameters(request: TrackSyncRequest, desired: DesiredRuntime | null): TrackSyncRequest {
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
