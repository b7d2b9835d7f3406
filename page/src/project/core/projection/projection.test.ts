/*
 * Checks that the different ways to a projection agree: building it from a whole snapshot,
 * building it with an earlier state at hand, and applying the store's patches to an earlier state.
 * The plain build serves as the measure for the others. Further tests cover the order of tracks
 * and clips, tracks without an instrument, and intents laid over the accepted state up to their
 * installation. Where a check uses toBe, an equal copy wouldn't do.
 */
import {
  applyProjectOperations,
  buildProjectProjectionPatch,
  computeWorkingSnapshotChange,
  confirmedRevision,
  type EngineProjectSnapshot,
  type ProjectOperation,
  projectionChangeFromMutation,
  workingGeneration,
} from "@corvane/project-ops";
import { applyWish, batchWishes, projects } from "@corvane/project-ops/testing/generatedProjects.ts";
import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import type { IntentPatch } from "../changeIntent.ts";
import { testClip, testId, testProject, testTrack } from "../testing/projects.ts";
import type { AcceptedWorkingState, WorkingProjection } from "./acceptedWorkingState.ts";
import { applyProjectionPatch } from "./applyProjectionPatch.ts";
import { buildWorkingProjection } from "./buildWorkingProjection.ts";
import { installWorkingProjection } from "./installWorkingProjection.ts";
import { overlaySessionIntents } from "./overlaySessionIntents.ts";
import { orderTrackClipIds } from "./projectedClip.ts";

const PROJECT = testId(900);
const clocks = { workingGeneration: workingGeneration(1), confirmedRevision: confirmedRevision(5) };
const build = (snapshot: EngineProjectSnapshot, previous?: AcceptedWorkingState) =>
  buildWorkingProjection(PROJECT, snapshot, clocks, previous);

const snapshot = testProject(
  PROJECT,
  [testTrack(1), testTrack(2), testTrack(3)],
  [testClip(11, 1), testClip(12, 1, { startBeat: 8 }), testClip(21, 2), testClip(22, 2, { startBeat: 4 })],
);

/** Ids for entities, so that a failure can be read. */
const plain = ({ tracks, clips, automationLanes, ...rest }: WorkingProjection) => ({
  ...rest,
  tracks: Object.fromEntries(tracks),
  clips: Object.fromEntries(clips),
  automationLanes: Object.fromEntries(automationLanes),
  clipsByTrack: Object.fromEntries(rest.clipsByTrack),
  automationLanesByTrack: Object.fromEntries(rest.automationLanesByTrack),
});

it("comes to the same by the store's patches as by reading the whole project", () => {
  const lane = {
    id: "lane",
    trackId: testId(1),
    target: { kind: "track", trackId: testId(1), param: "volume" },
    points: [{ timeBeats: 0, value: 0.5 }],
  } as const;
  // Each edit works on what the earlier ones left, so the order counts: clip 13 is made before its
  // script is emptied, and the lane goes before its track. The last edit thus finds no lane to
  // take along, and the check below can ask for the very same map of lanes.
  const edits: ProjectOperation[] = [
    { type: "clip.update", clipId: testId(11), patch: { startBeat: 20 } },
    { type: "clip.update", clipId: testId(22), patch: { trackId: testId(1), startBeat: 0 } },
    { type: "clip.create", clip: { id: testId(13), trackId: testId(1), startBeat: 4, ravoscript: "N: C4 @1:1 → 1" } },
    { type: "automation.lane.create", lane },
    { type: "automation.point.add", laneId: "lane", point: { timeBeats: 1, value: 0.5 } },
    { type: "clip.update", clipId: testId(13), patch: { ravoscript: "" } },
    { type: "track.reorder", trackId: testId(3), toIndex: 0 },
    { type: "track.create", track: { id: testId(4), name: "New", presetId: "Saw Wave", orderIndex: 1 } },
    { type: "device.assign", trackId: testId(2), instrumentId: "Tr808" },
    { type: "clip.split", clipId: testId(12), splitBeat: 10, createdClipId: testId(14) },
    { type: "clip.delete", clipId: testId(11) },
    { type: "project.update", updates: { tempo: 90 } },
    { type: "automation.lane.delete", laneId: "lane" },
    { type: "track.delete", trackId: testId(1) },
  ];
  let live = snapshot;
  let state = build(snapshot);
  for (const edit of edits) {
    const known = live;
    const result = applyProjectOperations(live, [edit]);
    // As the store does: only the hosted service counts revisions.
    live = { ...result.snapshot, revision: 5, project: { ...result.snapshot.project, revision: 5 } };
    const change = projectionChangeFromMutation(result);
    const patch = buildProjectProjectionPatch({ ...clocks, projectId: PROJECT, workingSnapshot: live }, change, known);
    const before = state;
    // The clone shares no objects with the live snapshot, so nothing stays the same merely because
    // both sides hold one object. The state is carried on from edit to edit, so what one patch
    // gets wrong can also show in later rounds.
    state = applyProjectionPatch(before, structuredClone(patch));
    expect(plain(state), edit.type).toEqual(plain(build(live)));
    // What is read anew and is the same stays the very same.
    expect(build(structuredClone(live), state).tracks, edit.type).toBe(state.tracks);
    if (!edit.type.startsWith("automation.")) expect(state.automationLanes, edit.type).toBe(before.automationLanes);
  }
});

it("shows the tracks of old projects newest first, and drops clips without a track", () => {
  const placed = (...places: (number | undefined)[]) =>
    places.map((orderIndex, index) => testTrack(3 - index, { orderIndex: orderIndex as number }));
  const orderOf = (tracks: EngineProjectSnapshot["tracks"]) => build({ ...snapshot, tracks }).trackOrder;
  expect(orderOf(placed(undefined, undefined, undefined))).toEqual([1, 2, 3].map(testId));
  // The tracks are listed as 3, 2, 1. Only track 2 has a place and comes first; the others follow
  // in the reverse of their listed order, 1 before 3.
  expect(orderOf(placed(undefined, 4, undefined))).toEqual([2, 1, 3].map(testId));
  expect(build({ ...snapshot, clips: [testClip(11, 99)] }).clips.size).toBe(0);
  const clips = new Map([
    ["b", { startBeat: 0 }],
    ["a", { startBeat: 0, createdAt: "1" }],
    ["c", { startBeat: 0 }],
  ]);
  // All start at beat 0, so the creation time decides next: a missing one counts as empty text and
  // comes before "1", which puts a last. Between b and c the id decides. The unknown id falls out,
  // and the second a isn't counted.
  expect(orderTrackClipIds(["a", "c", "gone", "b", "a"], clips)).toEqual(["b", "c", "a"]);
});

it("shows what others have changed, and no more of what was given up, as a page that is just opened", async () => {
  // Both sides get the same revision as the clocks and lose their time of change, so that a
  // difference comes from the content of the project.
  const settled = (live: EngineProjectSnapshot) => ({
    ...live,
    revision: 5,
    project: { ...live.project, revision: 5, updatedAt: undefined },
  });
  await fc.assert(
    fc.property(projects(), batchWishes(), (earlier, wish) => {
      const edited = applyWish(earlier, wish);
      if (!edited) return;
      const [one, other] = [settled(earlier), settled(edited.snapshot)];
      // Going back as well turns what an edit adds into what has to be removed, and the other way
      // round.
      for (const [before, after] of [[one, other] as const, [other, one] as const]) {
        const change = computeWorkingSnapshotChange(before, after);
        const state = { ...clocks, projectId: PROJECT, workingSnapshot: after };
        const expected = plain(build(after));
        // The patch has to lead to the same result whether or not its builder is given the
        // snapshot from before.
        for (const known of [undefined, before]) {
          const patch = buildProjectProjectionPatch(state, change, known);
          expect(plain(applyProjectionPatch(build(before), patch))).toEqual(expected);
        }
        // An earlier state may lend its objects to the build, but nothing that the new snapshot
        // lacks may remain of it.
        expect(plain(build(after, build(before)))).toEqual(expected);
      }
    }),
    { numRuns: 150 },
  );
});

it("shows a track without an instrument as what it plays", () => {
  const asset = { assetId: testId(70), contentHash: "a".repeat(64), byteLength: 10 };
  const samplerSample = { asset, label: "Bell", rootMidiNote: 60 };
  const shown = (fields: Partial<EngineProjectSnapshot["tracks"][number]>) => {
    const track = { ...testTrack(1), presetId: undefined, instrumentId: null, deviceKind: undefined, ...fields };
    return build({ ...snapshot, tracks: [track], clips: [] }).tracks.get(testId(1));
  };
  expect(shown({})).toMatchObject({ presetId: "Sine Wave", deviceKind: "synth" });
  // A sample of its own makes the track a sampler, whether or not the record says so.
  for (const deviceKind of [undefined, "sampler"] as const) {
    expect(shown({ deviceKind, instrumentSource: { samplerSample } })?.deviceKind).toBe("sampler");
  }
});

describe("changes on their way", () => {
  const state = build(snapshot);
  const shown = (...patches: IntentPatch[]) =>
    overlaySessionIntents(
      state,
      patches.map((patch, index) => ({ requestKey: `${index}`, issuedAt: index, patch })),
    );

  it("lie over what the store has, the later over the earlier", () => {
    const moved = shown(
      { clips: { [testId(11)]: { name: "one", startBeat: 30 } } },
      { clips: { [testId(11)]: { name: "two", trackId: testId(3) } } },
    );
    // The second patch names no startBeat, so the 30 of the first stays, while its name gives way.
    expect(moved.clips.get(testId(11))).toMatchObject({ name: "two", startBeat: 30 });
    // Clip 11 has left track 1, where 12 remains, and is now the only one on track 3.
    expect([1, 3].map((track) => moved.clipsByTrack.get(testId(track)))).toEqual([[testId(12)], [testId(11)]]);
    expect(moved.clipsByTrack.get(testId(2))).toBe(state.clipsByTrack.get(testId(2)));
    expect([moved.tracks, moved.trackOrder]).toEqual([state.tracks, state.trackOrder]);
  });

  it("make only what they describe whole, and keep deleted what others have deleted", () => {
    const { ...whole } = testClip(13, 1, { startBeat: 4 });
    // Without a startBeat the record isn't whole, and the overlay makes no clip of it.
    const { startBeat, ...incomplete } = testClip(14, 1);
    const made = shown({ clips: { [whole.id]: whole, [incomplete.id]: incomplete } });
    // Clip 13 at beat 4 falls before 12 at beat 8, though the overlay adds it last; 14 is missing.
    expect(made.clipsByTrack.get(testId(1))).toEqual([11, 13, 12].map(testId));
    // Deleting an unknown id marks it as touched but records no change, so the accepted map itself
    // comes back.
    expect(shown({ clips: { [testId(77)]: null } }).clips).toBe(state.clips);
  });

  it("take a track from the view and leave nothing of it behind", () => {
    // Only the track is named here: the overlay drops its list of clips but leaves the clips
    // themselves in their map.
    const without = shown({ tracks: { [testId(1)]: null } });
    expect(without.trackOrder).toEqual([2, 3].map(testId));
    const empty = {
      entities: { tracks: new Map(), clips: new Map(), automationLanes: new Map() },
      lists: {
        tracksByProject: new Map(),
        clipsByTrack: new Map(),
        automationLanesByTrack: new Map(),
        masterAutomationLaneIds: [],
      },
      confirmedRevision: confirmedRevision(0),
      workingGenerationByProject: new Map(),
    };
    // First the state with the track hidden is installed, then one in which the store has no track
    // 1 and no clips 11 and 12. These clips must not outlast the second step, and the installed
    // map has to be the accepted one itself.
    const installed = installWorkingProjection(empty, PROJECT, state, without);
    const accepted = build({ ...snapshot, tracks: snapshot.tracks.slice(1), clips: snapshot.clips.slice(2) });
    const next = installWorkingProjection(installed, PROJECT, accepted, accepted);
    expect([...next.entities.clips.keys()]).toEqual([21, 22].map(testId));
    expect(next.entities.clips).toBe(accepted.clips);
  });
});
