/*
 * Checks how the difference between two snapshots is found and how a patch is built from it. Most
 * cases derive a changed snapshot from one shared base, compute the change and look at the patch;
 * the last one takes the change from a mutation's own lists instead. The records that stay the
 * same are shared between the snapshots, as the comparison by identity expects.
 */
import { describe, expect, it } from "vitest";
import { confirmedRevision, workingGeneration } from "./clocks.ts";
import {
  buildProjectProjectionPatch,
  computeWorkingSnapshotChange,
  EMPTY_PROJECT_PROJECTION_CHANGE,
  projectionChangeFromMutation,
} from "./projection.ts";
import type { AutomationLaneRecord, EngineProjectSnapshot } from "./records.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

const [first, second] = [uuid("a", 1), uuid("a", 2)];
const tracks = [testTrack(1), testTrack(2)];
/**
 * The first track holds clips 1 and 2, the second only clip 3. The cases below rely on this split.
 */
const clips = [testClip(1), testClip(2), testClip(3, { trackId: second })];
const lanes = [
  { id: "volume", trackId: first, target: { kind: "volume", trackId: first }, points: [] },
  { id: "master", trackId: null, target: { kind: "master" }, points: [] },
] as unknown as AutomationLaneRecord[];
const before = testSnapshot({ tracks, clips, automationLanes: lanes });

/**
 * Without a known snapshot the patch sends affected tracks in full; with one it may send only
 * their places. The change can be passed in separately, so a case can pair it with another
 * snapshot.
 */
const patchOf = (
  workingSnapshot: EngineProjectSnapshot,
  change = computeWorkingSnapshotChange(before, workingSnapshot),
  known?: EngineProjectSnapshot,
) =>
  buildProjectProjectionPatch(
    {
      projectId: before.projectId,
      workingGeneration: workingGeneration(2),
      confirmedRevision: confirmedRevision(5),
      workingSnapshot,
    },
    change,
    known,
  );

describe("the change between two working snapshots", () => {
  it("is none for the same content at another revision", () => {
    // Only the revision and the time differ, and neither counts as a change that the page shows.
    const project = { ...before.project, revision: 9, updatedAt: "2026-01-01T00:00:00.000Z" };
    const later = { ...before, revision: 9, project };
    expect(computeWorkingSnapshotChange(before, later)).toEqual(EMPTY_PROJECT_PROJECTION_CHANGE);
    // The bootstrap flag has to survive even when nothing else changed, because it comes from the
    // caller and not from the comparison.
    const bootstrap = computeWorkingSnapshotChange(before, later, { entityBootstrap: true });
    expect(bootstrap).toEqual({ ...EMPTY_PROJECT_PROJECTION_CHANGE, entityBootstrap: true });
  });

  it("sends the clip lists of both tracks when a clip moves between them", () => {
    // The moved clip keeps its place in the snapshot's list, so it comes before clip 3 in the
    // second track.
    const moved = testClip(2, { trackId: second });
    const patch = patchOf({ ...before, clips: [clips[0], moved, clips[2]] });
    expect(patch).toMatchObject({
      workingProjectionChanged: true,
      affectedTrackIds: [],
      affectedClipIds: [moved.id],
      clipOrderByTrack: { [first]: [clips[0].id], [second]: [moved.id, clips[2].id] },
      upsertedClips: [moved],
      trackOrder: [first, second],
      masterAutomationLaneIds: ["master"],
    });
    // The project record itself didn't change, so the key must be absent, not undefined.
    expect(patch).not.toHaveProperty("projectMetadata");
  });

  it("says nothing more of a deleted track than that", () => {
    // Clip 3 goes together with its track. Its track's clip list changed too, but a deleted track
    // must not get a list.
    const patch = patchOf({ ...before, tracks: [tracks[0]], clips: clips.slice(0, 2) });
    expect(patch).toMatchObject({ deletedTrackIds: [second], deletedClipIds: [clips[2].id], clipOrderTrackIds: [] });
    expect(patch.clipOrderByTrack).toEqual({});
  });

  it("sends only the places of tracks that made room to who has the rest", () => {
    // The first track is gone and the second moves up from its old place to 0, with the rest of
    // its record unchanged.
    const moved = { ...tracks[1], orderIndex: 0 };
    const after = { ...before, tracks: [moved], clips: clips.slice(2), automationLanes: lanes.slice(1) };
    const change = computeWorkingSnapshotChange(before, after);
    // The second track counts as affected, yet its record isn't sent, because the known one
    // differs only in its place.
    expect(patchOf(after, change, before)).toMatchObject({ trackPlaces: { [second]: 0 }, upsertedTracks: [] });
    expect(patchOf(after, change, before).clipOrderByTrack).toEqual({});
    expect(patchOf(after, change)).toMatchObject({
      upsertedTracks: [moved],
      clipOrderByTrack: { [second]: [clips[2].id] },
    });
    // Place and name differ from the known record now, so a place alone wouldn't be enough and the
    // track is sent whole.
    const renamed = { ...after, tracks: [{ ...moved, name: "New" }] };
    expect(patchOf(renamed, change, before)).toMatchObject({ trackPlaces: {}, upsertedTracks: renamed.tracks });
  });

  it("notices another order of the tracks, and a record whose members only changed places", () => {
    // The track records are the same objects in another order, so no track is affected and only
    // the general flag tells of the change.
    const reordered = computeWorkingSnapshotChange(before, { ...before, tracks: tracks.toReversed() });
    expect(reordered).toEqual({ ...EMPTY_PROJECT_PROJECTION_CHANGE, workingProjectionChanged: true });
    // Taking the id out and putting it back last gives equal content with another order of
    // members, which changes the JSON text.
    const { id, ...rest } = tracks[0];
    const rewritten = computeWorkingSnapshotChange(before, { ...before, tracks: [{ ...rest, id }, tracks[1]] });
    expect(rewritten.affectedTrackIds).toEqual([first]);
  });

  it("carries the whole project record once it changed", () => {
    const project = { ...before.project, tempo: 90 };
    expect(patchOf({ ...before, project })).toMatchObject({ projectUpdated: true, projectMetadata: project });
  });
});

it("takes from a mutation what the engine says that it touched", () => {
  const untouched = {
    affectedTrackIds: [],
    affectedClipIds: [],
    affectedAutomationLaneIds: [],
    deletedTrackIds: [],
    deletedClipIds: [],
    deletedAutomationLaneIds: [],
    projectUpdated: false,
  };
  expect(projectionChangeFromMutation(untouched)).toEqual(EMPTY_PROJECT_PROJECTION_CHANGE);
  // The second id belongs to no track of the snapshot. The change keeps it, and building the patch
  // drops it.
  const change = projectionChangeFromMutation({ ...untouched, affectedTrackIds: [first, "gone"] });
  expect(change).toMatchObject({ workingProjectionChanged: true, clipOrderTrackIds: [first, "gone"] });
  expect(patchOf(before, change)).toMatchObject({
    clipOrderByTrack: { [first]: [clips[0].id, clips[1].id] },
    automationLaneOrderByTrack: { [first]: ["volume"] },
    upsertedTracks: [tracks[0]],
  });
});
