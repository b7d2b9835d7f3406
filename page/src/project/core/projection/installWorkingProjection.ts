/*
 * Puts one project's projection into the page's replica and leaves what belongs to other projects'
 * tracks in place. The project's old entities and lists are stripped first and the new ones joined
 * to the rest, so nothing deleted lingers. Maps that have to differ are made anew rather than
 * changed in place, since the old replica may still be in use by its holder.
 */
import type { ProjectReplicaState } from "../../../appState/projectView.ts";
import type { AcceptedWorkingState, WorkingProjection } from "./acceptedWorkingState.ts";

type EntitiesAndLists = Pick<ProjectReplicaState, "entities" | "lists">;
type InstalledProjection = Omit<ProjectReplicaState, "session">;

/** The page's copy of the project with this projection in place of what it held of the project. */
export function installWorkingProjection(
  replica: InstalledProjection,
  projectId: string,
  accepted: AcceptedWorkingState,
  projection: WorkingProjection,
): InstalledProjection {
  // Master lanes go too, since their ids are one list for the whole replica and the projection
  // brings its own.
  const { entities, lists } = removeProjectEntities(replica, projectId, true);
  const { workingGeneration, confirmedRevision } = accepted;
  const { workingGenerationByProject: generations } = replica;
  // The track order is entered into the unstripped map, so that withEntry can hand back the same
  // map if the order kept its identity. A null generation leaves the recorded one.
  return {
    entities: {
      tracks: joined(entities.tracks, projection.tracks),
      clips: joined(entities.clips, projection.clips),
      automationLanes: joined(entities.automationLanes, projection.automationLanes),
    },
    lists: {
      tracksByProject: withEntry(replica.lists.tracksByProject, projectId, projection.trackOrder),
      clipsByTrack: joined(lists.clipsByTrack, projection.clipsByTrack),
      automationLanesByTrack: joined(lists.automationLanesByTrack, projection.automationLanesByTrack),
      masterAutomationLaneIds: projection.masterAutomationLaneIds,
    },
    confirmedRevision,
    workingGenerationByProject:
      workingGeneration === null ? generations : withEntry(generations, projectId, workingGeneration),
  };
}

export function removeProjectEntities(
  { entities, lists }: EntitiesAndLists,
  projectId: string,
  removeMasterLanes: boolean,
): EntitiesAndLists {
  const trackIds = new Set(lists.tracksByProject.get(projectId));
  for (const [id, track] of entities.tracks) if (track.projectId === projectId) trackIds.add(id);
  // Entries are kept by this set, not by absence from trackIds: with t2 of another project, a clip
  // on t2 stays, but one on an unknown t3 goes as well.
  const otherIds = new Set(entities.tracks.keys().filter((id) => !trackIds.has(id)));
  // What lost its track belongs to no project any more.
  const others = <Value>(
    entries: ReadonlyMap<string, Value>,
    trackIdOf: (value: Value, id: string) => string | null,
  ) =>
    otherIds.size === 0
      ? new Map<string, Value>()
      : only(entries, (value, id) => otherIds.has(trackIdOf(value, id) ?? ""));
  // Lanes of other projects' tracks; master lanes have to be let through by masterIds in the
  // filter below.
  const lanes = others(entities.automationLanes, ({ trackId }) => trackId);
  const masterIds = removeMasterLanes ? [] : lists.masterAutomationLaneIds;
  return {
    entities: {
      tracks: others(entities.tracks, (_, id) => id),
      clips: others(entities.clips, ({ trackId }) => trackId),
      automationLanes: only(entities.automationLanes, (_, id) => lanes.has(id) || masterIds.includes(id)),
    },
    lists: {
      tracksByProject: only(lists.tracksByProject, (_, id) => id !== projectId),
      clipsByTrack: others(lists.clipsByTrack, (_, trackId) => trackId),
      automationLanesByTrack: others(lists.automationLanesByTrack, (_, trackId) => trackId),
      masterAutomationLaneIds: masterIds,
    },
  };
}

/**
 * Values are compared by identity, so an equal but newly made list still gives a new map.
 */
const withEntry = <Value>(entries: ReadonlyMap<string, Value>, id: string, value: Value): ReadonlyMap<string, Value> =>
  entries.get(id) === value ? entries : new Map(entries).set(id, value);

function only<Value>(
  entries: ReadonlyMap<string, Value>,
  stays: (value: Value, id: string) => boolean,
): ReadonlyMap<string, Value> {
  const rest = new Map<string, Value>();
  for (const [id, value] of entries) if (stays(value, id)) rest.set(id, value);
  // Entries can only have been left out, so an equal size proves that none was, and the old map
  // can stand.
  return rest.size === entries.size ? entries : rest;
}

/** With nothing besides it, the projection's own map: so one that didn't change keeps its identity. */
function joined<Value>(
  others: ReadonlyMap<string, Value>,
  own: ReadonlyMap<string, Value>,
): ReadonlyMap<string, Value> {
  // Own entries are spread last and so win over another with the same id.
  return others.size === 0 ? own : new Map([...others, ...own]);
}
