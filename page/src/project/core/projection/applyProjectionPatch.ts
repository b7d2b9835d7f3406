/*
 * Works out the next accepted state from the current one and one patch, without altering either. A
 * patch that leaves the projection alone changes no more than the clocks and metadata. Otherwise
 * the entity maps are brought up to date before the lists, because the track order and the clip
 * lists are checked against the new maps. List edits are gathered first and compared at the end,
 * so that equal lists stay the old objects.
 */
import type { ProjectProjectionPatch } from "@corvane/project-ops";
import type { AcceptedWorkingState } from "./acceptedWorkingState.ts";
import { keepEqual, sameIfEqual } from "./keepIdentity.ts";
import { withChanges } from "./layeredMap.ts";
import { orderTrackClipIds, projectClipRecord } from "./projectedClip.ts";
import { projectTrackWithInstrument } from "./projectedTrack.ts";

/** Brings the state up to what the store answered to one change. */
export function applyProjectionPatch(state: AcceptedWorkingState, patch: ProjectProjectionPatch): AcceptedWorkingState {
  const { workingGeneration, confirmedRevision, projectMetadata: metadata = state.metadata } = patch;
  const settled = { ...state, workingGeneration, confirmedRevision, metadata };
  if (!patch.workingProjectionChanged) return settled;

  const kept = changedCopy(state.tracks, patch.deletedTrackIds, patch.upsertedTracks, (track, previous) =>
    projectTrackWithInstrument(patch.projectId, track, previous?.orderIndex),
  );
  // Places go in after the upserts, so a place named here wins over the one a track was just
  // projected with.
  const tracks = withPlaces(kept, patch.trackPlaces);
  const clips = changedCopy(state.clips, patch.deletedClipIds, patch.upsertedClips, projectClipRecord);
  const automationLanes = changedCopy(
    state.automationLanes,
    patch.deletedAutomationLaneIds,
    patch.upsertedAutomationLanes,
    (lane) => lane,
  );
  const lanesChanged = automationLanes !== state.automationLanes;
  // An empty order stands for no news, not for no tracks. With a, b, c held, a patch that deletes
  // b and sends an empty order gives a, c through the filter below.
  const trackOrder = patch.trackOrder.length > 0 ? patch.trackOrder : state.trackOrder;
  return {
    ...settled,
    tracks,
    clips,
    automationLanes,
    trackOrder: sameIfEqual(
      state.trackOrder,
      trackOrder.filter((id) => tracks.has(id)),
    ),
    clipsByTrack: clipListsAfter(state, patch, clips),
    automationLanesByTrack: laneListsAfter(state, patch),
    masterAutomationLaneIds: lanesChanged
      ? sameIfEqual(state.masterAutomationLaneIds, patch.masterAutomationLaneIds)
      : state.masterAutomationLaneIds,
  };
}

function changedCopy<Entity extends { readonly id: string }>(
  entities: ReadonlyMap<string, Entity>,
  deletedIds: readonly string[],
  upserted: readonly Entity[],
  project: (entity: Entity, previous: Entity | undefined) => Entity,
): ReadonlyMap<string, Entity> {
  // With a clip the store also sends its track, whether that is another or not.
  const changed = upserted
    .map((entity) => keepEqual(entities.get(entity.id), project(entity, entities.get(entity.id))))
    .filter((entity) => entities.get(entity.id) !== entity);
  // An id that is both deleted and sent counts as sent. If such an entity equals the held one, it
  // is missing from the changed ones, and the null of the deletion would otherwise take it away.
  const sentIds = new Set(upserted.map(({ id }) => id));
  const deleted = deletedIds.filter((id) => entities.has(id) && !sentIds.has(id));
  return withChanges(
    entities,
    new Map([...deleted.map((id) => [id, null] as const), ...changed.map((entity) => [entity.id, entity] as const)]),
  );
}

function withPlaces(
  tracks: AcceptedWorkingState["tracks"],
  places: ProjectProjectionPatch["trackPlaces"] = {},
): AcceptedWorkingState["tracks"] {
  const moved = Object.entries(places).flatMap(([id, orderIndex]) => {
    const track = tracks.get(id);
    return track ? [[id, { ...track, orderIndex }] as const] : [];
  });
  return withChanges(tracks, new Map(moved));
}

/** The page's own order counts, in whatever order the store sent the clips. */
function clipListsAfter(
  state: AcceptedWorkingState,
  patch: ProjectProjectionPatch,
  clips: AcceptedWorkingState["clips"],
): AcceptedWorkingState["clipsByTrack"] {
  const lists = listEditor(state.clipsByTrack);
  lists.drop(patch.deletedTrackIds);
  const touched = new Set<string>();
  for (const clipId of patch.deletedClipIds) {
    const trackId = state.clips.get(clipId)?.trackId;
    if (trackId !== undefined) touched.add(trackId);
  }
  for (const { id } of patch.upsertedClips) {
    // A clip that goes from t1 to t2 touches both: t2 gets its id below, and t1 loses it in the
    // last loop, where the clip's track is compared.
    const before = state.clips.get(id)?.trackId;
    if (before !== undefined) touched.add(before);
  }
  for (const [trackId, arrived] of Map.groupBy(patch.upsertedClips, ({ trackId }) => trackId)) {
    lists.set(trackId, [...lists.get(trackId), ...arrived.map(({ id }) => id)]);
    touched.add(trackId);
  }
  for (const [trackId, order] of Object.entries(patch.clipOrderByTrack)) {
    // All tracks below one that comes or goes are named here, with thousands of clips that stay as they are.
    const known = lists.get(trackId);
    if (lists.has(trackId) && !touched.has(trackId) && sameIfEqual(known, order) === known) continue;
    lists.set(trackId, order);
    touched.add(trackId);
  }
  for (const trackId of touched) {
    // A deleted track has no list by now; setting one would bring it back as an empty entry.
    if (!lists.has(trackId)) continue;
    // Membership is read from the new clips, so deleted clips and those that moved away drop out,
    // whatever list they came from.
    const own = lists.get(trackId).filter((id) => clips.get(id)?.trackId === trackId);
    lists.set(trackId, orderTrackClipIds(own, clips));
  }
  return lists.result();
}

function laneListsAfter(
  state: AcceptedWorkingState,
  patch: ProjectProjectionPatch,
): AcceptedWorkingState["automationLanesByTrack"] {
  const lists = listEditor(state.automationLanesByTrack);
  lists.drop(patch.deletedTrackIds);
  for (const laneId of patch.deletedAutomationLaneIds) {
    const trackId = state.automationLanes.get(laneId)?.trackId;
    if (!trackId || !lists.has(trackId)) continue;
    lists.set(
      trackId,
      lists.get(trackId).filter((id) => id !== laneId),
    );
  }
  // Orders sent by the store come last and replace the filtered lists as they are; unlike clips,
  // lanes aren't sorted here.
  for (const [trackId, order] of Object.entries(patch.automationLaneOrderByTrack)) lists.set(trackId, order);
  return lists.result();
}

type Lists = ReadonlyMap<string, readonly string[]>;

/** Copies the map only when a list in it really becomes another. */
function listEditor(original: Lists) {
  // Null marks a dropped list. That is why the lookup asks changes.has first: falling back on a
  // null would bring the original list back.
  const changes = new Map<string, readonly string[] | null>();
  const current = (id: string) => (changes.has(id) ? changes.get(id) : original.get(id));
  return {
    has: (id: string) => Boolean(current(id)),
    get: (id: string) => current(id) ?? [],
    set: (id: string, list: readonly string[]) => void changes.set(id, list),
    drop(ids: readonly string[]) {
      for (const id of ids) changes.set(id, null);
    },
    result(): Lists {
      // A change is real when it drops a list that was there, adds a new one, or differs in
      // content. Setting a, b over a held a, b counts as none, so the old array stays in the map.
      const real = [...changes].filter(([id, list]) => {
        const before = original.get(id);
        return list === null ? before !== undefined : !before || sameIfEqual(before, list) !== before;
      });
      if (real.length === 0) return original;
      const copy = new Map(original);
      for (const [id, list] of real) {
        if (list) copy.set(id, list);
        else copy.delete(id);
      }
      return copy;
    },
  };
}
