import { NO_NOTES } from "../plan/plannedNotes.ts";
import type { PreparedPlan } from "../plan/preparePlan.ts";

/**
 * Reduces a plan to the notes of those tracks that one thread renders. The other tracks keep their settings, which
 * affect the solo and the latency compensation.
 */
export function narrowTracks(plan: PreparedPlan, plays: (trackId: number) => boolean): PreparedPlan {
  const tracks = plan.tracks.map((track) => {
    return plays(track.id) ? track : { ...track, notes: NO_NOTES, regions: [], automation: [] };
  });
  return { ...plan, tracks };
}
