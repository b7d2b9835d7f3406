import { laneContext } from "@corvane/editors/automation";
import type { ProjectView } from "@corvane/page/project/read";
import { automationTargetDisplayName } from "@corvane/sound-catalog";

/** What the studio calls a track, a clip or a lane: `"Bass"`, `"Bass/Volume"`, `"Master Gain"`. Nothing for what is gone. */
export function changedEntityName(
  { tracks, clips, automationLanes }: Pick<ProjectView, "tracks" | "clips" | "automationLanes">,
  id: string,
): string | undefined {
  const lane = automationLanes.get(id);
  if (!lane) return (tracks.get(id) ?? clips.get(id))?.name;
  const track = tracks.get(lane.trackId ?? "");
  const name = automationTargetDisplayName(lane.target, laneContext(lane, track));
  return track ? `${track.name}/${name}` : name;
}
