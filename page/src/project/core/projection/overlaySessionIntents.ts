/*
 * Lays the patches of waiting intents over the accepted state and derives the lists that follow
 * from them. Tracks, clips and lanes are overlaid first; each result carries the merged entities
 * and the ids that some patch named. The list functions then work from these ids, so the lists of
 * other tracks stay the same objects. The accepted state is only read, and where no patch names a
 * kind of entity, its map comes back as it was.
 */
import type { AutomationLaneRecord, ClipRecord, TrackRecord } from "@corvane/project-ops";
import type { ChangeIntent, EntityPatches } from "../changeIntent.ts";
import type { AcceptedWorkingState, WorkingProjection } from "./acceptedWorkingState.ts";
import { keepSameMap, sameIfEqual } from "./keepIdentity.ts";
import { withChanges } from "./layeredMap.ts";
import { orderTrackClipIds } from "./projectedClip.ts";

/** The project as the user is to see it: what the store has, with what is on its way there on top. */
export function overlaySessionIntents(
  state: AcceptedWorkingState,
  intents: readonly ChangeIntent[],
): WorkingProjection {
  const patches = intents.map(({ patch }) => patch);
  const tracks = overlay(
    state.tracks,
    patches.map((patch) => patch.tracks),
    isWholeTrack,
  );
  const clips = overlay(
    state.clips,
    patches.map((patch) => patch.clips),
    isWholeClip,
  );
  const lanes = overlay(
    state.automationLanes,
    patches.map((patch) => patch.automationLanes),
    isWholeLane,
  );
  return {
    tracks: tracks.entities,
    clips: clips.entities,
    automationLanes: lanes.entities,
    trackOrder: trackOrderWith(state, tracks),
    clipsByTrack: clipListsWith(state, tracks, clips),
    ...laneListsWith(state, lanes),
  };
}

interface Overlaid<Entity> {
  readonly entities: ReadonlyMap<string, Entity>;
  /** In the order in which the intents first name them. */
  readonly touchedIds: ReadonlySet<string>;
}

/**
 * Folds the patches in order, so a later one builds on what an earlier one made. Null in place of
 * fields deletes the entity.
 */
function overlay<Entity extends object>(
  accepted: ReadonlyMap<string, Entity>,
  patches: readonly (EntityPatches<Entity> | undefined)[],
  isWhole: (patch: Partial<Entity>) => patch is Entity,
): Overlaid<Entity> {
  const touchedIds = new Set<string>();
  const changes = new Map<string, Entity | null>();
  for (const patch of patches) {
    for (const [id, fields] of Object.entries(patch ?? {})) {
      touchedIds.add(id);
      // An earlier patch may have left null here, which means deleted. Asking has first keeps that
      // null from falling back to the accepted record, so a later change of one field can't revive
      // it; a whole record can.
      const present = changes.has(id) ? changes.get(id) : accepted.get(id);
      // What others have deleted meanwhile doesn't come back by a change of one field.
      if (present) changes.set(id, fields && { ...present, ...fields });
      else if (fields && isWhole(fields)) changes.set(id, fields);
    }
  }
  return { entities: withChanges(accepted, changes), touchedIds };
}

const isWholeTrack = (patch: Partial<TrackRecord>): patch is TrackRecord =>
  Boolean(patch.id && patch.name !== undefined && patch.presetId !== undefined);

const isWholeClip = (patch: Partial<ClipRecord>): patch is ClipRecord =>
  Boolean(patch.id && patch.trackId && patch.startBeat !== undefined && patch.lengthBeats !== undefined);

const isWholeLane = (patch: Partial<AutomationLaneRecord>): patch is AutomationLaneRecord =>
  Boolean(patch.id && patch.trackId !== undefined && patch.points);

function trackOrderWith(state: AcceptedWorkingState, { entities, touchedIds }: Overlaid<TrackRecord>) {
  if (touchedIds.size === 0) return state.trackOrder;
  // Known tracks keep their place and new ones go to the end. The filter then takes out deleted
  // tracks and ids whose patch wasn't whole.
  const order = new Set([...state.trackOrder, ...touchedIds]);
  return sameIfEqual(
    state.trackOrder,
    [...order].filter((id) => entities.has(id)),
  );
}

function clipListsWith(
  state: AcceptedWorkingState,
  tracks: Overlaid<TrackRecord>,
  clips: Overlaid<ClipRecord>,
): AcceptedWorkingState["clipsByTrack"] {
  if (tracks.touchedIds.size === 0 && clips.touchedIds.size === 0) return state.clipsByTrack;
  const lists = new Map(state.clipsByTrack);
  for (const id of tracks.touchedIds) {
    if (!tracks.entities.has(id)) lists.delete(id);
    else if (!lists.has(id)) lists.set(id, []);
  }
  // Clips that are deleted or were never made end up under undefined, which the loop skips.
  const touched = Map.groupBy(clips.touchedIds, (id) => clips.entities.get(id)?.trackId);
  // A touched clip concerns the track it had and the one it has now. When clip 11 moves from track
  // 1 to 3, both lists are made anew: one loses it, the other gains it.
  const trackIds = new Set([...clips.touchedIds].map((id) => state.clips.get(id)?.trackId)).union(touched);
  for (const trackId of trackIds) {
    if (trackId === undefined || !tracks.entities.has(trackId)) continue;
    const before = state.clipsByTrack.get(trackId) ?? [];
    const staying = before.filter((id) => clips.entities.get(id)?.trackId === trackId);
    // A touched clip that stays on its track is in both parts; orderTrackClipIds counts it once
    // and sorts it by its present start.
    const own = [...staying, ...(touched.get(trackId) ?? [])];
    lists.set(trackId, sameIfEqual(before, orderTrackClipIds(own, clips.entities)));
  }
  return keepSameMap(state.clipsByTrack, lists);
}

/** A lane that is new on its track comes last there; one that stays keeps its place. */
function laneListsWith(
  state: AcceptedWorkingState,
  { entities, touchedIds }: Overlaid<AutomationLaneRecord>,
): Pick<WorkingProjection, "automationLanesByTrack" | "masterAutomationLaneIds"> {
  const { automationLanesByTrack, masterAutomationLaneIds } = state;
  if (touchedIds.size === 0) return { automationLanesByTrack, masterAutomationLaneIds };
  const byTrack = new Map(automationLanesByTrack);
  let master = masterAutomationLaneIds;
  for (const id of touchedIds) {
    const now = entities.get(id);
    // Three cases are kept apart: undefined for no lane, null for a lane of the master, and the id
    // of a track. A lane that has moved gives two entries, so it leaves one list and joins the
    // other.
    const trackIds = new Set([state.automationLanes.get(id), now].map((lane) => lane && (lane.trackId ?? null)));
    for (const trackId of trackIds) {
      if (trackId === undefined) continue;
      const present = trackId === null ? master : (byTrack.get(trackId) ?? []);
      const belongsHere = now !== undefined && (now.trackId ?? null) === trackId;
      if (belongsHere && present.includes(id)) continue;
      const list = belongsHere ? [...present, id] : present.filter((each) => each !== id);
      if (trackId === null) master = list;
      else byTrack.set(trackId, list);
    }
  }
  return { automationLanesByTrack: byTrack, masterAutomationLaneIds: master };
}
