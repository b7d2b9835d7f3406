import { PackedJson, type PlaybackEventLane, type PlaybackPlan } from "@corvane/agent";
import { rememberPerOwner } from "../../plans/rememberPerOwner.ts";

/** What a track plays, as it is sent. It is kept with the lanes: to pack a large song takes longer than to build it. */
export const packedLanes = rememberPerOwner((lanes: readonly PlaybackEventLane[]) => new PackedJson(lanes));

/** The same plan for whoever receives it. After an edit, only the tracks that it has changed are packed anew. */
export const packedPlan = (plan: PlaybackPlan): PlaybackPlan => ({
  ...plan,
  tracks: plan.tracks.map((track) => ({
    ...track,
    eventLanes: packedLanes(track.eventLanes) as unknown as PlaybackEventLane[],
  })),
});
