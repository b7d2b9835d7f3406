import { laneContext } from "@corvane/editors/automation";
import type { ProjectView } from "@corvane/page/project/read";
import { automationTargetDisplayName } from "@corvane/sound-catalog";

/** What the studio calls a track, a clip or a lane: `"Bass"`, `"Bass/Volume"`. Nothing for what is gone. */
export function changedEntityName(
  { tracks, clips, automationLanes }: Pick<ProjectView, "tracks" | "clips" | "automationLanes">,
  id: string,
): string | undefined {
  const lane = automationLanes.get(id);
  if (!lane) return (tracks.get(id) ?? clips.get(id))?.name;
  const track = tracks.get(lane.trackId ?? "");
  return `${track?.name ?? "Master"}/${automationTargetDisplayName(lane.target, laneContext(lane, track))}`;
}
