import { NO_NOTES } from "../plan/plannedNotes.ts";
import type { PreparedPlan } from "../plan/preparePlan.ts";

/** A plan for a thread that plays only some tracks. The others' settings have a say in the solo and in the delays. */
export function narrowTracks(plan: PreparedPlan, plays: (trackId: number) => boolean): PreparedPlan {
  const tracks = plan.tracks.map((track) => {
    return plays(track.id) ? track : { ...track, notes: NO_NOTES, regions: [], automation: [] };
  });
  return { ...plan, tracks };
}
