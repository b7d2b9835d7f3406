import type { ProjectReplicaState } from "../../../appState/projectView.ts";
import type { WorkingProjection } from "./acceptedWorkingState.ts";
import { keepSameLists } from "./keepIdentity.ts";
import { idsToCompare } from "./layeredMap.ts";

/**
 * The projection with the maps and lists that are shown already, wherever it holds the same. Most answers of the store only
 * confirm what its edit has shown at once: no view has to look at that again.
 */
export function keepShown(
  { entities, lists }: Pick<ProjectReplicaState, "entities" | "lists">,
  projection: WorkingProjection,
): WorkingProjection {
  return {
    ...projection,
    tracks: sameEntities(entities.tracks, projection.tracks),
    clips: sameEntities(entities.clips, projection.clips),
    automationLanes: sameEntities(entities.automationLanes, projection.automationLanes),
    clipsByTrack: keepSameLists(lists.clipsByTrack, projection.clipsByTrack),
    automationLanesByTrack: keepSameLists(lists.automationLanesByTrack, projection.automationLanesByTrack),
  };
}

function sameEntities<Entity extends object>(
  shown: ReadonlyMap<string, Entity>,
  now: ReadonlyMap<string, Entity>,
): ReadonlyMap<string, Entity> {
  if (shown === now || shown.size !== now.size) return now;
  return Iterator.from(idsToCompare(shown, now)).every((id) => shown.get(id) === now.get(id)) ? shown : now;
}
