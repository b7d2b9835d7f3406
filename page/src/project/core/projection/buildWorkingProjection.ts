/*
 * Builds a whole accepted state from a snapshot, with the previous state as a source of objects to
 * reuse and of data the snapshot leaves out. Tracks come first, since their ids decide which clips
 * are let in and their order becomes the track order. Entities are compared one by one, then the
 * maps and lists around them.
 */
import {
  type AutomationLaneRecord,
  type ConfirmedRevision,
  type EngineProjectSnapshot,
  indexById,
  laneIdsByTrack,
  type TrackRecord,
  type WorkingGeneration,
} from "@corvane/project-ops";
import type { AcceptedWorkingState } from "./acceptedWorkingState.ts";
import { keepEqual, keepSameLists, keepSameMap } from "./keepIdentity.ts";
import { compareText, orderTrackClipIds, projectClipRecord } from "./projectedClip.ts";
import { projectTrackWithInstrument } from "./projectedTrack.ts";

interface Clocks {
  readonly workingGeneration: WorkingGeneration | null;
  readonly confirmedRevision: ConfirmedRevision;
}

/** The state for a whole snapshot. What is as it was before keeps its identity, so that a re-read costs the views little. */
export function buildWorkingProjection(
  projectId: string,
  snapshot: EngineProjectSnapshot,
  { workingGeneration, confirmedRevision }: Clocks,
  previous?: AcceptedWorkingState | null,
): AcceptedWorkingState {
  // The position after sorting goes into the projection, and trackOrder is later read from this
  // map's keys, so the tracks have to be indexed in display order.
  const tracks = indexById(
    inDisplayOrder(snapshot.tracks).map((track, position) =>
      keepEqual(previous?.tracks.get(track.id), projectTrackWithInstrument(projectId, track, position)),
    ),
  );
  const clips = indexById(
    snapshot.clips
      .filter(({ trackId }) => tracks.has(trackId))
      .map((clip) => keepEqual(previous?.clips.get(clip.id), projectClipRecord(clip))),
  );
  const clipsOf = Map.groupBy(clips.values(), ({ trackId }) => trackId);
  const clipsByTrack = listsOf(tracks.keys(), (trackId) =>
    orderTrackClipIds(clipsOf.get(trackId)?.map(({ id }) => id) ?? [], clips),
  );
  return {
    workingGeneration,
    confirmedRevision,
    metadata: snapshot.project ?? previous?.metadata ?? null,
    tracks: keepSameMap(previous?.tracks, tracks),
    clips: keepSameMap(previous?.clips, clips),
    trackOrder: keepEqual(previous?.trackOrder, [...tracks.keys()]),
    clipsByTrack: keepSameLists(previous?.clipsByTrack, clipsByTrack),
    ...lanesOf(snapshot, tracks, previous),
  };
}

/** Projects from before tracks had a place of their own hold the newest track first. */
function inDisplayOrder(tracks: readonly TrackRecord[]): readonly TrackRecord[] {
  const placeOf = ({ orderIndex }: TrackRecord) =>
    typeof orderIndex === "number" ? orderIndex : Number.POSITIVE_INFINITY;
  // Without any place the order is turned round: t1, t2, t3 becomes t3, t2, t1. One placed track
  // is enough to sort by place instead.
  if (!tracks.some((track) => Number.isFinite(placeOf(track)))) return tracks.toReversed();
  return tracks.toSorted((a, b) => {
    const [first, second] = [placeOf(a), placeOf(b)];
    // Two tracks without a place are both at infinity, and infinity minus itself is NaN, so
    // equality is tested before subtracting. Places a 2, b none, c 0, d none give c, a, b, d.
    return first === second ? compareText(a.id, b.id) : first - second;
  });
}

function lanesOf(
  snapshot: EngineProjectSnapshot,
  tracks: ReadonlyMap<string, TrackRecord>,
  previous: AcceptedWorkingState | null | undefined,
): Pick<AcceptedWorkingState, "automationLanes" | "automationLanesByTrack" | "masterAutomationLaneIds"> {
  // A snapshot without lanes keeps the ones held before; an empty list, in contrast, means there
  // are none.
  const lanes: readonly AutomationLaneRecord[] = snapshot.automationLanes ?? [
    ...(previous?.automationLanes.values() ?? []),
  ];
  const automationLanes = indexById(lanes.map((lane) => keepEqual(previous?.automationLanes.get(lane.id), lane)));
  const { byTrack, master } = laneIdsByTrack({ ...snapshot, automationLanes: lanes });
  // Both sets of ids are united, so a track without lanes gets an empty list, and lanes under an
  // id that isn't among the tracks keep theirs.
  const automationLanesByTrack = listsOf(new Set([...tracks.keys(), ...byTrack.keys()]), (id) => byTrack.get(id) ?? []);
  return {
    automationLanes: keepSameMap(previous?.automationLanes, automationLanes),
    automationLanesByTrack: keepSameLists(previous?.automationLanesByTrack, automationLanesByTrack),
    masterAutomationLaneIds: keepEqual(previous?.masterAutomationLaneIds, master),
  };
}

const listsOf = (trackIds: Iterable<string>, list: (trackId: string) => readonly string[]) =>
  new Map(Array.from(trackIds, (trackId) => [trackId, list(trackId)] as const));
