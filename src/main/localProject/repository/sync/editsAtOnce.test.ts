/*
 * Checks how edits made on this device merge with operations that another device has made at the
 * same time. Most tests open a cloud-backed store, make local edits with edit(), let the other
 * device's operations in with catchUp(), and then compare the project from present() and what the
 * outcome reports to the user. The local edits stay pending, so a later catchUp() has to come out
 * right on top of them again, which is why many tests call it more than once. The name given to an
 * edit is its client operation id, by which takeBack() finds it for undo and redo.
 */
import { RECORDED_SPANS_METADATA_KEY } from "@corvane/agent";
import {
  type AutomationLaneRecord,
  confirmedRevision,
  discoverProjectAssets,
  discoverTrackInstrumentAssets,
  type ProjectOperation,
  type TrackRecord,
} from "@corvane/project-ops";
import { type ProjectAssetReference, pickDefined } from "@corvane/sound-catalog";
import { describe, expect, it } from "vitest";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { insertTestAsset } from "../../testing/assets.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { catchUp, edit, present } from "../../testing/otherDevice.ts";
import {
  PROJECT_ID,
  playingSample,
  TRACK_ID,
  testAsset,
  testClip,
  testId,
  testSnapshot,
  testTrack,
} from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import type { LocalProjectStore } from "../store.ts";
import { applyRemoteCatchUp } from "./remoteCatchUp.ts";
import { reseedFromCloud } from "./reseedFromCloud.ts";

const trackId = TRACK_ID;
/**
 * The track gets nothing but an order of effects, which is less than the type asks for, hence the
 * cast.
 */
const openTrack = (insertOrder: string[], automationLanes: AutomationLaneRecord[] = []) =>
  openSeededStore(
    "cloud_backed",
    testSnapshot({ tracks: [testTrack({ effects: { insertOrder } as never })], automationLanes }),
  );
/**
 * Names the complete new order, not a move of one effect.
 */
const reorder = (...effectInstanceIds: string[]): ProjectOperation => ({
  type: "effect.reorder",
  trackId,
  effectInstanceIds,
});

describe("a lane on an effect", () => {
  // Has no slot: this is the form in which a lane is expected back, with the effect found by its
  // id.
  const target = { kind: "effectInstance", trackId, effectInstanceId: "delay", param: "wet" } as const;
  /** As the editors make it: with the place that the effect has. */
  const lane = { id: testId(70), trackId, target: { ...target, slot: 1 }, points: [{ timeBeats: 0, value: 0.5 }] };

  // The delay starts in slot 1, behind the reverb. The first two operations bring it to slot 0 and
  // the third to slot 2, so the slot written into the lane is out of date in all three cases.
  it.each<[string, ProjectOperation]>([
    ["moves", reorder("delay", "reverb")],
    ["removes", { type: "effect.remove", trackId, effectInstanceId: "reverb" }],
    ["adds", { type: "effect.add", trackId, kind: "filter", index: 0 }],
  ])("follows it when another device %s one before it", (_, remote) => {
    const store = openTrack(["reverb", "delay"]);
    edit(store, "lane", { type: "automation.lane.create", lane });
    expect(catchUp(store, remote)).not.toHaveProperty("replayConflict");
    // The slot is gone from the stored target, so there is no number left that a later move could
    // make wrong.
    expect(present(store).automationLanes).toEqual([{ ...lane, target }]);
  });

  it("goes with it when another device has removed that, and the user hears of it", () => {
    const store = openTrack(["reverb", "delay"]);
    edit(store, "lane", { type: "automation.lane.create", lane });
    edit(store, "points", { type: "automation.points.replace", laneId: lane.id, points: [] });
    const outcome = catchUp(store, { type: "effect.remove", trackId, effectInstanceId: "delay" });
    expect(outcome).not.toHaveProperty("replayConflict");
    // Two local edits were waiting. The lane's creation is reported for the effect it lacks, the
    // points for the lane they lack.
    expect(outcome.droppedOperations).toMatchObject([{ entityKinds: ["effect"] }, { entityKinds: ["automationLane"] }]);
  });

  it("can be made again from an older project, wherever the effect stood then", () => {
    // The delay stands first here, though the lane says slot 1. Looked up by that slot, the lane
    // would end up on the reverb.
    const store = openTrack(["delay", "reverb"], [lane]);
    // This project from the cloud has no tracks, so the lane has to be made anew from what the
    // store held before.
    const snapshot = testSnapshot({ revision: confirmedRevision(6), tracks: [] });
    const request = { projectId: PROJECT_ID, requestKey: "a", snapshot, pending: "reapply" } as const;
    expect(reseedFromCloud(store, request).status).toBe("applied");
    expect(present(store).automationLanes).toEqual([{ ...lane, target }]);
  });
});

describe("automation points", () => {
  const target = { kind: "track", trackId, param: "volume" } as const;
  // Lanes made with different ids still aim at the same track volume, which is what makes two of
  // them collide.
  const lane = (id: number, ...points: Point[]) => ({ id: testId(id), trackId, target, points: pointsOf(points) });
  type Point = readonly [beat: number, value: number];
  const pointsOf = (points: readonly Point[]) => points.map(([timeBeats, value]) => ({ timeBeats, value }));
  // Carries the complete list of points. What was really added, moved or removed shows only in
  // comparison with the list before it.
  const draw = (id: number, ...points: Point[]): ProjectOperation => ({
    type: "automation.points.replace",
    laneId: testId(id),
    points: pointsOf(points),
  });
  // One entry per lane, so these results also tell how many lanes there are.
  const drawn = (store: LocalProjectStore) =>
    present(store).automationLanes?.map(({ points }) => points.map(({ timeBeats, value }) => [timeBeats, value]));

  it("of two devices on one lane are all kept", () => {
    const store = openTrack([], [lane(70, [0, 0], [8, 0])]);
    edit(store, "first", draw(70, [0, 0], [2, -2], [8, 0]));
    edit(store, "second", draw(70, [0, 0], [2, -2], [4, -4]));
    // The lane began as 0 and 8. This device has added 2 and 4 and removed 8; the other has
    // changed 0 and 8 and added 6. So 0 comes from there, 2 and 4 from here, 6 from there, and 8,
    // touched by both, stays removed.
    expect(catchUp(store, draw(70, [0, -1], [6, -6], [8, -8]))).not.toHaveProperty("replayConflict");
    // Where both have changed a point, this device's holds.
    expect(drawn(store)).toEqual([
      [
        [0, -1],
        [2, -2],
        [4, -4],
        [6, -6],
      ],
    ]);
    // The other device has moved its own point from 6 to 5. Its list still holds beat 8 and lacks
    // 2 and 4, yet neither undoes what was done here.
    catchUp(store, draw(70, [0, -1], [5, -5], [8, -8]));
    expect(drawn(store)).toEqual([
      [
        [0, -1],
        [2, -2],
        [4, -4],
        [5, -5],
      ],
    ]);
  });

  it("that were recorded replace what lies between them", () => {
    const store = openTrack([], [lane(70, [0, 0], [8, 0])]);
    const ops = [draw(70, [0, 0], [2, -2], [6, -3], [8, 0])];
    // From the first recorded beat to the last. Without such a span, the other device's points at
    // 3 and 5 would be kept next to the recorded ones, as in the test above; with it they go, and
    // those at 1 and 7, outside of it, stay.
    const metadata = { [RECORDED_SPANS_METADATA_KEY]: [[2, 6]] };
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "ride", ops, metadata, guardPolicy: "latest" });
    catchUp(store, draw(70, [0, 0], [1, -9], [3, -9], [5, -9], [7, -9], [8, 0]));
    expect(drawn(store)).toEqual([
      [
        [0, 0],
        [1, -9],
        [2, -2],
        [6, -3],
        [7, -9],
        [8, 0],
      ],
    ]);
  });

  it("of another device stay when a second lane for the same only begins on their beat", () => {
    const store = openTrack([]);
    edit(store, "lane", { type: "automation.lane.create", lane: lane(70, [0, 0]) });
    edit(store, "draw", draw(70, [0, 0], [2, -2]));
    // Both devices have made a volume lane, and one remains. On beat 0 the value of the other
    // device holds, as the drawing here left that point as it was; the point at 2 was drawn here
    // and stays.
    catchUp(store, { type: "automation.lane.create", lane: lane(71, [0, -6]) });
    expect(drawn(store)).toEqual([
      [
        [0, -6],
        [2, -2],
      ],
    ]);
    // Names the lane by the id it has on the other device, and still reaches the joined one.
    catchUp(store, draw(71, [0, -7]));
    expect(drawn(store)).toEqual([
      [
        [0, -7],
        [2, -2],
      ],
    ]);
  });

  it("of a second lane for the same go into the first", () => {
    const store = openTrack([]);
    edit(store, "lane", { type: "automation.lane.create", lane: lane(70, [0, 0]) });
    edit(store, "draw", draw(70, [0, 0], [2, -2]));
    const outcome = catchUp(store, { type: "automation.lane.create", lane: lane(71, [4, -4]) });
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(drawn(store)).toEqual([
      [
        [0, 0],
        [2, -2],
        [4, -4],
      ],
    ]);
    // This list has no points at 0 and 2, which the other device has not seen yet. Their absence
    // must not count as a removal.
    catchUp(store, draw(71, [4, -4], [6, -6]));
    expect(drawn(store)).toEqual([
      [
        [0, 0],
        [2, -2],
        [4, -4],
        [6, -6],
      ],
    ]);
    // A local edit may name the second lane's id as well. Beat 1 is the only new point in it, and
    // the other four must not be doubled.
    edit(store, "more", draw(71, [0, 0], [1, -1], [2, -2], [4, -4], [6, -6]));
    expect(drawn(store)).toEqual([
      [
        [0, 0],
        [1, -1],
        [2, -2],
        [4, -4],
        [6, -6],
      ],
    ]);
  });

  it("bring back the lane when another device has deleted it, and are told of", () => {
    const store = openTrack([], [lane(70, [0, 0])]);
    edit(store, "draw", draw(70, [0, 0], [2, -2]));
    catchUp(store, draw(70, [0, 0], [4, -4]));
    const deletion: ProjectOperation = { type: "automation.lane.delete", laneId: testId(70) };
    // The drawing made here is still pending and would have no lane to go to. The lane returns
    // with the other device's point at 4 too, not just with what was drawn here.
    expect(catchUp(store, deletion)).toMatchObject({ returnedLanes: [{ id: testId(70) }] });
    const all = [[0, 0], [2, -2], [4, -4]]; // biome-ignore format: a row of points
    expect(drawn(store)).toEqual([all]);
    // The deletion was undone.
    const outcome = catchUp(store, { type: "automation.lane.create", lane: lane(70, [0, 0], [4, -4]) });
    // The lane that this creates is already back under the same id. It must neither collide with
    // that nor take away the point at 2, which it doesn't list.
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(drawn(store)).toEqual([all]);
  });

  it("of another device stay when the lane was deleted here, and what it moves stays with it", () => {
    const target = { kind: "effectInstance", trackId, effectInstanceId: "delay", param: "wet" } as const;
    const wet = { ...lane(70, [0, 0.5]), target };
    const store = openTrack(["delay"], [wet]);
    // The lane and its effect go in one edit, so keeping the lane means keeping the effect,
    // without which its target would point to nothing.
    edit(
      store,
      "remove",
      { type: "automation.lane.delete", laneId: wet.id },
      { type: "effect.remove", trackId, effectInstanceId: "delay" },
    );
    const outcome = catchUp(store, draw(70, [0, 0.5], [2, 0.2]));
    expect(outcome).not.toHaveProperty("replayConflict");
    // Here the deletion was local, so things are "kept"; when the other device has deleted them,
    // they are "returned".
    expect(outcome).toMatchObject({ keptLanes: [{ id: wet.id }], keptEffects: [{ id: "delay" }] });
    expect(drawn(store)).toEqual([[[0, 0.5], [2, 0.2]]]); // biome-ignore format: a row of points
    expect(present(store).tracks[0]?.effects?.insertOrder).toEqual(["delay"]);
  });

  it("of another device keep the whole track that was deleted here", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ automationLanes: [lane(70, [0, 0])] }));
    // Read before the deletion, to compare with later: a single drawn point has to save the clips
    // as well, not just the lane and its track.
    const { clips } = present(store);
    edit(store, "delete", { type: "track.delete", trackId });
    expect(catchUp(store, draw(70, [0, 0], [2, -2]))).toMatchObject({ keptTracks: [{ id: trackId }] });
    expect(present(store)).toMatchObject({ tracks: [{ id: trackId }], clips });
  });

  it("of a second lane get that back when the first is deleted", () => {
    const store = openTrack([]);
    edit(store, "lane", { type: "automation.lane.create", lane: lane(70) });
    edit(store, "draw", draw(70, [2, -2]));
    catchUp(store, { type: "automation.lane.create", lane: lane(71) });
    // By now the point drawn here has gone into lane 71. The other device deletes the lane it made
    // itself, which was empty, and so the point must find its way back to lane 70.
    catchUp(store, { type: "automation.lane.delete", laneId: testId(71) });
    expect(drawn(store)).toEqual([[[2, -2]]]);
  });

  // The inner list is the argument: one run deletes lane 81, the other 71 and 81.
  it.each([[[81]], [[71, 81]]])("of two second lanes made at once get back each its own: without %j", (deleted) => {
    // A second target next to the volume, so that there are two pairs to join: 70 with 71, and 80
    // with 81.
    const pan = (id: number, ...points: Point[]) => ({ ...lane(id, ...points), target: { ...target, param: "pan" } });
    const create = (...lanes: object[]) =>
      lanes.map((each) => ({ type: "automation.lane.create", lane: each }) as ProjectOperation);
    const store = openTrack([]);
    edit(store, "lanes", ...create(lane(70, [1, -1]), pan(80, [2, 0.5])));
    catchUp(store, ...create(lane(71), pan(81)));
    const deletions = deleted.map((id): ProjectOperation => ({ type: "automation.lane.delete", laneId: testId(id) }));
    expect(catchUp(store, ...deletions)).not.toHaveProperty("replayConflict");
    // The points of each pair must return to their own lane, with no mixing of volume and pan.
    expect(drawn(store)).toEqual([[[1, -1]], [[2, 0.5]]]);
  });

  it("of a second lane that was deleted again leave the first as it is", () => {
    const store = openTrack([]);
    edit(store, "lane", { type: "automation.lane.create", lane: lane(70, [0, 0]) });
    // Creation and deletion cancel each other out before anything was sent. The deletion is meant
    // for lane 70 and must not hit lane 71, though that has the same target.
    edit(store, "delete", { type: "automation.lane.delete", laneId: testId(70) });
    catchUp(store, { type: "automation.lane.create", lane: lane(71, [4, -4]) });
    expect(drawn(store)).toEqual([[[4, -4]]]);
  });
});

describe("effects that two devices change at once", () => {
  // The kind serves as the id too, so the expected orders can be read as names.
  const add = (kind: "reverb" | "delay" | "filter" | "chorus", fields = {}): ProjectOperation => ({
    type: "effect.add",
    trackId,
    kind,
    effectInstanceId: kind,
    ...fields,
  });
  const remove = (effectInstanceId: string): ProjectOperation => ({ type: "effect.remove", trackId, effectInstanceId });

  // Local edits, remote operations and the order expected from both, starting with reverb and
  // delay. A new effect keeps its place relative to its neighbours, not its number: the chorus
  // added at index 2 ends up fourth when the filter comes in at the front, and a filter added at
  // index 2 is the sole one left once the two before it are removed.
  it.each<[string, ProjectOperation[], ProjectOperation[], string[]]>([
    [
      "an order and a new one",
      [reorder("delay", "reverb")],
      [add("filter", { index: 0 })],
      ["filter", "delay", "reverb"],
    ],
    [
      "two new ones, one at each end",
      [{ type: "track.update", trackId, updates: { effects: { insertOrder: ["reverb", "delay", "chorus"] } } }],
      [add("filter", { index: 0 })],
      ["filter", "reverb", "delay", "chorus"],
    ],
    ["an order and one that goes", [reorder("delay", "reverb")], [remove("delay")], ["reverb"]],
    [
      "a new last one and a new first one",
      [add("chorus", { index: 2 })],
      [add("filter", { index: 0 })],
      ["filter", "reverb", "delay", "chorus"],
    ],
    ["a new one behind those that go", [add("filter", { index: 2 })], [remove("delay"), remove("reverb")], ["filter"]],
    ["the same that goes", [remove("delay")], [remove("delay")], ["reverb"]],
  ])("%s", (_, here, there, chain) => {
    const store = openTrack(["reverb", "delay"]);
    edit(store, "here", ...here);
    const outcome = catchUp(store, ...there);
    expect(outcome).not.toHaveProperty("replayConflict");
    // Nothing is reported as lost, even when an order names an effect that has gone or when both
    // have removed the same one.
    expect(outcome).not.toHaveProperty("droppedOperations");
    expect(present(store).tracks[0]?.effects?.insertOrder).toEqual(chain);
  });

  it("are one reverb when both add one, with what was set of either", () => {
    const store = openTrack([]);
    const set = (params: object) =>
      ({ type: "effect.setParams", trackId, effectInstanceId: "reverb", params }) as ProjectOperation;
    // The rack adds an effect with all its settings.
    edit(store, "add", add("reverb", { index: 0, params: { decaySeconds: 3, preDelayMs: 0, wet: 0 } }));
    edit(store, "set", set({ wet: 0.7 }));
    expect(catchUp(store, add("reverb"), set({ wet: 0.1, preDelayMs: 33 }))).not.toHaveProperty("replayConflict");
    // The decay comes from here, as the other device has not set it. The pre-delay of 33 was set
    // there and beats the 0 that merely came with the new effect. The wet was set on purpose by
    // both, and there this device's 0.7 holds.
    const reverb = { decaySeconds: 3, preDelayMs: 33, wet: 0.7 };
    expect(present(store).tracks[0]?.effects).toMatchObject({ insertOrder: ["reverb"], reverb });
  });
});

describe("settings that are written together", () => {
  const pad = (number: number) => ({ asset: testAsset(9), label: `Sound ${number}` });
  const update = (updates: object) => ({ type: "track.update", trackId, updates }) as ProjectOperation;
  // Writes the whole set of pads, as one field of the track, even when a single pad is new.
  const pads = (...numbers: number[]) =>
    update({ instrumentSource: { drumPads: Object.fromEntries(numbers.map((number) => [number, pad(number)])) } });
  // Writes the complete audio state with a few fields changed, so the unchanged ones travel along
  // and must not overwrite the other device's.
  const fades = (fields: object) =>
    ({
      type: "clip.update",
      clipId: testAudioClip(8).id,
      patch: { audioState: { ...testAudioClip(8).audioState, ...fields } },
    }) as ProjectOperation;

  // What is written as a whole is compared with what was there before, and just the differences
  // count. In the third case the update repeats the reverb's wet of 0.1; as that is no change, the
  // 0.9 from the other device holds, while the delay's 0.5 is new and stays.
  it.each<[string, ProjectOperation[], ProjectOperation, object]>([
    [
      "drum pads",
      [pads(36, 38), pads(36, 38, 40)],
      pads(36, 42),
      { tracks: [{ instrumentSource: { drumPads: { 36: pad(36), 38: pad(38), 40: pad(40), 42: pad(42) } } }] },
    ],
    [
      "the only drum pad, which goes",
      [update({ instrumentSource: {} })],
      pads(36, 42),
      {
        tracks: [{ instrumentSource: { drumPads: { 42: pad(42) } } }],
      },
    ],
    [
      "effects, of which one loses a setting",
      [update({ effects: { insertOrder: ["delay", "reverb"], delay: { wet: 0.5 }, reverb: { wet: 0.1 } } })],
      { type: "effect.setParams", trackId, effectInstanceId: "reverb", params: { wet: 0.9 } },
      { tracks: [{ effects: { delay: { wet: 0.5 }, reverb: { wet: 0.9 } } }] },
    ],
    [
      "effects, of which one goes and another comes",
      [update({ effects: { insertOrder: ["delay"], delay: { wet: 0.5 } } })],
      { type: "effect.add", trackId, kind: "chorus", params: { wet: 0.9 } },
      { tracks: [{ effects: { insertOrder: ["delay", "chorus"], delay: { wet: 0.5 }, chorus: { wet: 0.9 } } }] },
    ],
    [
      "an audio clip's level and fade",
      [fades({ gainDb: -6 })],
      fades({ fadeInSeconds: 0.5 }),
      { clips: [{ audioState: { gainDb: -6, fadeInSeconds: 0.5 } }] },
    ],
  ])("travel one by one: %s", (_, here, there, expected) => {
    const effects = { insertOrder: ["delay", "reverb"], delay: { syncDivision: "1/4" }, reverb: { wet: 0.1 } };
    const instrumentSource = { drumPads: { 36: pad(36) } };
    // The audio case is told by its operation, since it needs an audio track with a clip in place
    // of the drum track.
    const isAudio = here.some(({ type }) => type === "clip.update");
    const track = isAudio ? { trackKind: "audio" } : { deviceKind: "drums", effects, instrumentSource };
    const clips = isAudio ? [testAudioClip(8)] : [];
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(track as never)], clips }));
    // Separate edits: the second list of pads builds on the first, which has not been sent either.
    for (const [index, op] of here.entries()) edit(store, `here ${index}`, op);
    expect(catchUp(store, there)).not.toHaveProperty("replayConflict");
    expect(present(store)).toMatchObject(expected);
  });
});

/**
 * Undoes or redoes an edit through the same command as the history does. It needs the step that
 * the store remembers for that edit, so the edit must have been made in this store. Without a
 * clientOpId the direction serves as the id, so a test that undoes twice has to give one of the
 * two an id of its own. The result counts what was restored and what was skipped.
 */
function takeBack(
  store: LocalProjectStore,
  edited: string,
  direction: "undo" | "redo",
  clientOpId: string = direction,
) {
  const command = {
    kind: "history.restore",
    direction,
    bases: [store.historySteps.recall(PROJECT_ID, edited)!],
    clientOpIds: [edited],
  } as const;
  return applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId, command });
}

describe("an instrument that one device replaces", () => {
  // A parameter of the instrument itself, which makes no sense on another instrument.
  const target = { kind: "instrument", trackId, param: "filter.cutoffHz" } as const;
  const lane = { id: testId(70), trackId, target, points: [{ timeBeats: 0, value: 500 }] };
  // Aims at a midi controller of the track and so outlives a change of instrument.
  const wheel = { id: testId(71), trackId, target: { kind: "midi", trackId, controller: 1 } as const, points: [] };
  const create = (created: AutomationLaneRecord): ProjectOperation => ({
    type: "automation.lane.create",
    lane: created as never,
  });
  const points = [{ timeBeats: 4, value: 900 }];
  const draw = { type: "automation.points.replace", laneId: lane.id, points } as const;
  // A turn at the sound of the present instrument. It belongs to that instrument, unlike the tone
  // further down, which stays with the track.
  const turn = { type: "device.setParam", trackId, path: "instrument.synth.filter.q", value: 2 } as const;
  const turned = { synthPatch: { filter: { q: 2 } } };
  const violin = { presetId: "Violin", instrumentId: "Violin", deviceKind: "sampler" } as const;
  const choose: ProjectOperation = { type: "device.assign", trackId, ...violin };
  const deleteLane: ProjectOperation = { type: "automation.lane.delete", laneId: lane.id };
  const openSynth = (...automationLanes: AutomationLaneRecord[]) => {
    const saw = { presetId: "Saw Wave", instrumentId: "Saw Wave", deviceKind: "synth" } as const;
    return openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(saw as never)], automationLanes }));
  };

  it("takes the automation of the other with it, of which the user hears once", () => {
    const store = openSynth();
    edit(store, "choose", choose);
    const outcome = catchUp(store, create(lane), create(wheel));
    // The lane has no name of its own, so the user reads the track's name.
    expect(outcome).toMatchObject({ goneLanes: [{ id: lane.id, name: "Track" }] });
    expect(outcome).not.toHaveProperty("replayConflict");
    // The other device has not noticed yet and goes on drawing in the lane. That is swallowed
    // without a second message.
    expect(catchUp(store, draw)).not.toHaveProperty("goneLanes");
    expect(present(store)).toMatchObject({ tracks: [violin], automationLanes: [wheel] });
  });

  const sine = { presetId: "Sine Wave", instrumentId: "Sine Wave", deviceKind: "synth" } as const;
  const chooseSine: ProjectOperation = { type: "device.assign", trackId, ...sine };
  // The tone sits in the same field as the synth's sound, but it survives a change of instrument.
  const setTone: ProjectOperation = { type: "track.update", trackId, updates: { instrumentSource: { tone: 0.2 } } };

  // Local edits, remote operations, the track that is expected, and how many local edits are
  // reported as dropped. The instrument chosen here holds against one chosen there. A turn goes
  // with the instrument it was made at: the filter turned at the sine wave is no part of the
  // violin. In the third case the local turn was made at the replaced synth, so it is the one that
  // gets lost.
  it.each<[string, ProjectOperation[][], ProjectOperation[], object, number]>([
    ["here, whatever was set there of another", [[choose]], [chooseSine, turn], { ...violin, instrumentSource: {} }, 0],
    [
      "here, with what was set of it",
      [[chooseSine], [turn]],
      [choose, setTone],
      { ...sine, instrumentSource: { ...turned, tone: 0.2 } },
      0,
    ],
    ["there, whatever was set here of the former one", [[turn]], [chooseSine], { ...sine, instrumentSource: {} }, 1],
    [
      "there, with the tone that the track was given here",
      [[setTone]],
      [choose],
      { ...violin, instrumentSource: { tone: 0.2 } },
      0,
    ],
  ])("comes whole from %s", (_, here, there, track, lostCount) => {
    const store = openSynth();
    for (const [index, ops] of here.entries()) edit(store, `here ${index}`, ...ops);
    const { replayConflict, droppedOperations = [] } = catchUp(store, ...there);
    expect([replayConflict, droppedOperations.length]).toEqual([undefined, lostCount]);
    const [{ presetId, instrumentId, deviceKind, instrumentSource = {} }] = present(store).tracks as [TrackRecord];
    const { synthPatch, tone } = instrumentSource;
    // A tone of 0.5 counts as not set here, so the table can leave it out.
    const source = pickDefined({ synthPatch, tone: tone === 0.5 ? undefined : tone });
    expect({ presetId, instrumentId, deviceKind, instrumentSource: source }).toEqual(track);
  });

  // The former instrument is the one before both local choices, so the message says "Saw Wave" and
  // not "Sine Wave", which this device tried in between and which the other one has not seen. A
  // tone or the same choice loses nobody's work, so there is no message.
  it.each<[string, ProjectOperation, object[]]>([
    ["has another sound by then", turn, [{ id: trackId, name: "Track", former: "Saw Wave", present: "Violin" }]],
    ["has only another tone by then", setTone, []],
    ["was replaced there by the same one", choose, []],
  ])("is named to whoever has replaced it when it %s", (_, there, told) => {
    const store = openSynth();
    edit(store, "look for one", chooseSine);
    edit(store, "choose", choose);
    const { replacedInstruments = [] } = catchUp(store, there);
    expect(replacedInstruments).toEqual(told);
    // What was told once is not repeated at the next catch-up.
    expect(catchUp(store, setTone)).not.toHaveProperty("replacedInstruments");
  });

  it.each<[string, ProjectOperation[], object]>([
    ["set it up", [turn], { former: "Saw Wave", isSetUp: true }],
    ["chosen it, with the settings of its preset", [chooseSine, turn], { former: "Sine Wave" }],
  ])("is named to whoever has %s when another device replaces it", (_, ops, lost) => {
    const store = openSynth();
    edit(store, "mine", ...ops);
    const revision = confirmedRevision(present(store).revision + 1);
    // The device's own edit comes back from the cloud under its own id and with the next revision,
    // which confirms it. It is no longer pending when the other device replaces the instrument,
    // and the user still has to hear of the loss.
    const operations = [{ revision, clientOpId: "mine", ops, source: "http" }] as const;
    applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations: [...operations] });
    expect(catchUp(store, choose).lostInstruments).toEqual([
      { id: trackId, name: "Track", present: "Violin", ...lost },
    ]);
    // The violin that is replaced now was the other device's choice, so this user loses nothing.
    expect(catchUp(store, chooseSine)).not.toHaveProperty("lostInstruments");
  });

  it("is named to whoever has chosen it when another device replaces it", () => {
    const store = openSynth();
    edit(store, "choose", choose);
    const revision = confirmedRevision(present(store).revision + 1);
    // Confirms the local choice, as in the test above, before the others go on.
    const operations = [{ revision, clientOpId: "choose", ops: [choose], source: "http" }] as const;
    applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations: [...operations] });
    // A new tone leaves the instrument in place.
    expect(catchUp(store, setTone)).not.toHaveProperty("lostInstruments");
    const lost = { id: trackId, name: "Track", former: "Violin", present: "Sine Wave" };
    expect(catchUp(store, chooseSine)).toMatchObject({ lostInstruments: [lost] });
    // The sine wave that goes now was not chosen here.
    expect(catchUp(store, choose)).not.toHaveProperty("lostInstruments");
  });

  const sample = testAsset(75);
  const fillWith = (asset: ProjectAssetReference): ProjectOperation => {
    return { type: "track.update", trackId, updates: { instrumentSource: playingSample(asset) } };
  };
  const fill = fillWith(sample);
  /** Insisting on versions, as the agent and generated sounds do. */
  const insist = (store: LocalProjectStore, ...ops: ProjectOperation[]) =>
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "here", ops });
  const samplesOf = (store: LocalProjectStore) => discoverProjectAssets(present(store)).map(({ asset }) => asset);

  // A sample wins over a mere choice of instrument, whichever side it comes from. When the choice
  // was made here, it is the one edit reported as dropped; when it was made there, this device has
  // lost nothing.
  it.each<[string, ProjectOperation, ProjectOperation, string, number]>([
    ["here", fill, chooseSine, "Saw Wave", 0],
    ["there", chooseSine, fill, "Saw Wave", 1],
  ])("stays when a sample was put into it %s", (_, here, there, name, lostCount) => {
    const store = openSynth();
    insertTestAsset(store, sample.assetId, { content_hash: sample.contentHash });
    insist(store, here);
    // The turn was made at the sine wave in the first case and at the synth with the sample in the
    // second; the sample must be there after both.
    const { replayConflict, droppedOperations = [] } = catchUp(store, there, turn);
    expect([replayConflict, droppedOperations.length]).toEqual([undefined, lostCount]);
    expect(present(store)).toMatchObject({ tracks: [{ presetId: name, instrumentId: name }] });
    expect(samplesOf(store)).toEqual([sample]);
  });

  // Two samples cannot share one place, and neither may be lost. The other device's stays on the
  // track, and this device's moves to a new one, with the instrument it was put into: "Saw Wave",
  // even when the others have chosen the sine wave.
  it.each([
    ["theirs", [chooseSine], "Sine Wave"],
    ["the same place", [], "Saw Wave"],
  ])("goes on on a track of its own when both devices have put a sample into %s", (_, chosen, name) => {
    const store = openSynth();
    insertTestAsset(store, sample.assetId, { content_hash: sample.contentHash });
    insist(store, fill);
    const other = testAsset(76);
    const { ownTracks: [own] = [] } = catchUp(store, ...chosen, fillWith(other));
    // Track, instrument and samples in one row, so that a sample on the wrong track shows.
    const played = () =>
      present(store).tracks.map(({ id, instrumentId, instrumentSource }) => {
        return [id, instrumentId, ...discoverTrackInstrumentAssets(id, instrumentSource).map(({ asset }) => asset)];
      });
    const both = [
      [trackId, name, other],
      [own?.id, "Saw Wave", sample],
    ];
    expect([own?.name, played()]).toEqual(["Track 2", both]);
    expect(catchUp(store, { type: "project.update", updates: { tempo: 90 } })).not.toHaveProperty("ownTracks");
    // A change to the first track makes the pending edit run again, which must not add a third
    // track or swap the samples.
    catchUp(store, { type: "track.update", trackId, updates: { name: "Theirs" } });
    expect(played()).toEqual(both);
    // Undo takes that track away, unless somebody works on it.
    const clip = { id: testId(77), trackId: own!.id, name: "Verse", startBeat: 0, lengthBeats: 4 };
    edit(store, "work", { type: "clip.create", clip });
    // The clip is somebody's work on the new track, so the undo is skipped as a whole and the
    // track stays.
    expect(takeBack(store, "here", "undo", "too early")).toMatchObject({ restored: 0, skipped: 1 });
    edit(store, "no work", { type: "clip.delete", clipId: clip.id });
    // With the clip gone, nothing but the sample holds the track, and the undo may remove it.
    expect(takeBack(store, "here", "undo")).toMatchObject({ restored: 1, skipped: 0 });
    expect(played()).toEqual(both.slice(0, 1));
    // Undoes the undo itself, which amounts to a redo.
    takeBack(store, "undo", "undo", "redo");
    expect(played()).toEqual(both);
  });

  it("gives back no sample that was undone, on a track that names no instrument", () => {
    const store = openSeededStore("cloud_backed", testSnapshot());
    insertTestAsset(store, sample.assetId, { content_hash: sample.contentHash });
    // After the undo of this, the track once more names no instrument, and the edits below have to
    // cope with that.
    edit(store, "choose", chooseSine, { type: "device.clearPatch", trackId });
    takeBack(store, "choose", "undo");
    edit(store, "turn", turn);
    edit(store, "fill", fill);
    // A harmless change from elsewhere, sent just to have the pending edits run again.
    const rename = (name: string) => catchUp(store, { type: "track.update", trackId, updates: { name } });
    rename("One");
    takeBack(store, "fill", "undo", "undo fill");
    // The sample was put in and taken out again, both still pending. Three more rounds make sure
    // that no replay brings back the first without the second.
    for (const name of ["Two", "Three", "Four"]) {
      rename(name);
      expect(samplesOf(store)).toEqual([]);
    }
  });

  it("stays when the root note of the sampler's former sample was turned before that was shown here", () => {
    const instrumentSource = { samplerSample: { asset: sample, rootMidiNote: 60, label: "Own" } };
    const track = testTrack({ deviceKind: "sampler", instrumentSource } as never);
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [track] }));
    // Read before the violin arrives: this is the state the user had on screen.
    const revision = confirmedRevision(present(store).revision);
    catchUp(store, choose);
    const samplerSample = { ...instrumentSource.samplerSample, rootMidiNote: 62 };
    // The update has to repeat the sample to change its root note from 60 to 62. Compared with the
    // settings that were shown, the note is the one difference, so it counts as a turn at the
    // former sampler and not as a sample put into the violin.
    applyLocalMutation(store, {
      projectId: PROJECT_ID,
      clientOpId: "turn",
      ops: [{ type: "track.update", trackId, updates: { instrumentSource: { samplerSample } } }],
      guardPolicy: "latest",
      shown: { revision, meter: "4/4", notes: {}, points: {}, settings: { [trackId]: { instrumentSource } } },
    });
    expect(present(store)).toMatchObject({ tracks: [violin] });
    expect(samplesOf(store)).toEqual([]);
  });

  it("gets nothing that was turned at the other one, whatever versions that insists on", () => {
    const store = openSynth();
    // Made without the "latest" policy. Even so, the turn is dropped with a message and does not
    // end in a conflict.
    insist(store, turn);
    expect(catchUp(store, chooseSine).droppedOperations).toMatchObject([
      { entityKinds: ["instrument"], parts: [{ name: "Track" }] },
    ]);
    expect(present(store).tracks[0]?.instrumentSource ?? {}).toEqual({});
  });

  const deleteTrack: ProjectOperation = { type: "track.delete", trackId };
  // The sample saves its track in both directions. The last column picks the report: "returned"
  // when the other device had deleted the track, "kept" when this one had.
  it.each([
    [
      "brings its track back when a sample was put into it here and the track deleted there",
      fill,
      deleteTrack,
      "returned",
    ],
    ["keeps its track when that was deleted here and a sample put into it there", deleteTrack, fill, "kept"],
  ])("%s", (_, here, there, outcome) => {
    const store = openSynth();
    insertTestAsset(store, sample.assetId, { content_hash: sample.contentHash });
    insist(store, here);
    expect(catchUp(store, there)).toMatchObject({ [`${outcome}Tracks`]: [{ id: trackId }] });
    expect(samplesOf(store)).toEqual([sample]);
  });

  it("comes back with what the other has made of it when the choice is undone", () => {
    const store = openSynth(lane);
    // In spite of its name this is no midi controller but the instrument's filter.q, so it has to
    // vanish and return with the synth.
    const wheelOfOther = { ...lane, id: testId(72), target: { ...target, param: "filter.q" }, points: [] };
    edit(store, "louder", { type: "track.update", trackId, updates: { volume: 0.9 } });
    // Lane and instrument change in one step, so one undo has to bring both back.
    edit(store, "choose", deleteLane, choose);
    catchUp(store, create(wheelOfOther), draw);
    catchUp(store, turn);
    // The other device's new lane, its points and its turn have all arrived, but they belong to
    // the synth and stay out of sight while the violin is chosen.
    expect(present(store)).toMatchObject({ tracks: [violin], automationLanes: [] });
    // A step that left the instrument alone goes on doing so.
    takeBack(store, "louder", "undo", "softer");
    expect(takeBack(store, "louder", "redo")).toMatchObject({ restored: 1, skipped: 0 });
    takeBack(store, "choose", "undo");
    // The first lane returns with the points drawn there at beat 4, not with the one it had when
    // it was deleted here.
    const lanes = [{ points: draw.points }, wheelOfOther];
    const restored = { tracks: [{ presetId: "Saw Wave", instrumentSource: turned }], automationLanes: lanes };
    expect(present(store)).toMatchObject(restored);
    // The choice and its undo are replayed once more and must end in the same state.
    catchUp(store, { type: "project.update", updates: { tempo: 90 } });
    expect(present(store)).toMatchObject(restored);
  });

  it("takes nothing with it when the choice was undone before it was sent", () => {
    const store = openSynth();
    edit(store, "choose", choose);
    takeBack(store, "choose", "undo");
    takeBack(store, "choose", "redo");
    // Needs its own id, as the first undo already has the default one.
    takeBack(store, "choose", "undo", "undo again");
    // Choice, undo, redo and undo add up to no change at all, so the lane and the turn from the
    // other device find the synth they were made for.
    const outcome = catchUp(store, create(lane), turn);
    expect(outcome).not.toHaveProperty("goneLanes");
    expect(outcome).not.toHaveProperty("replayConflict");
    catchUp(store, draw);
    const points = [{ timeBeats: 4, value: 900 }];
    expect(present(store)).toMatchObject({
      tracks: [{ presetId: "Saw Wave", instrumentSource: turned }],
      automationLanes: [{ ...lane, points }],
    });
  });

  // The last column is what the dropped edit is said to have lacked. In the first two cases that
  // is the instrument. In the third the lane existed before and the other device deletes it with
  // its choice: drawing in it does not bring the lane back, as it does when a lane alone was
  // deleted.
  it.each<[string, ProjectOperation[], string]>([
    ["automated here", [create(lane), draw], "instrument"],
    ["turned at here", [turn], "instrument"],
    ["automated further here", [draw], "automationLane"],
  ])("is no longer %s, and the user hears of it", (_, here, kind) => {
    const store = kind === "automationLane" ? openSynth(lane) : openSynth();
    edit(store, "here", ...here);
    const outcome = catchUp(store, ...(kind === "automationLane" ? [deleteLane] : []), choose);
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(outcome.droppedOperations).toMatchObject([{ entityKinds: [kind] }]);
    expect(present(store)).toMatchObject({ tracks: [violin], automationLanes: [] });
  });
});

it("leaves an instrument that was chosen here with its own sound, and the effects with what others have set", () => {
  const instrumentSource = { synthPatch: { filter: { cutoffHz: 800 } } };
  const effects = { insertOrder: ["delay", "reverb"], delay: { wet: 0.1 }, reverb: { wet: 0.1 } } as const;
  const saw = { presetId: "Saw Wave", instrumentId: "Saw Wave", instrumentSource, effects };
  const tracks = [testTrack({ deviceKind: "synth", ...saw } as never)];
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks }));
  // The sound is the same as before, cutoff 800, but it now belongs to the newly chosen
  // instrument. The other device's 500 was meant for the former one and must not get in.
  const chosen = { presetId: "Sine Wave", instrumentId: "Sine Wave", instrumentSource };
  // Written as a whole, with the reverb's old 0.1 in it. Only the delay differs from before, so
  // the reverb is free to take the 0.9 from the other device.
  const updates = { ...chosen, effects: { ...effects, delay: { wet: 0.5 } } } as never;
  edit(store, "choose", { type: "track.update", trackId, updates });
  catchUp(
    store,
    { type: "device.setParam", trackId, path: "instrument.synth.filter.cutoffHz", value: 500 },
    { type: "effect.setParams", trackId, effectInstanceId: "reverb", params: { wet: 0.9 } },
  );
  expect(present(store).tracks).toMatchObject([{ ...chosen, effects: { delay: { wet: 0.5 }, reverb: { wet: 0.9 } } }]);
});

// The first turn gives the synth a patch of its own. Undoing it must not remove that patch as a
// whole, since the others' turns land in the same place.
it.each<[string, object, ProjectOperation[]]>([
  ["that had nothing of its own yet", {}, []],
  ["that had only levels of its own", { levelDb: 0, tone: 0.5, attack: 0.5, release: 0.5, dynamics: 0.5 }, []],
  [
    "in whose place they have chosen another",
    {},
    [{ type: "device.assign", trackId, presetId: "Sine Wave", instrumentId: "Sine Wave", deviceKind: "synth" }],
  ],
])("leaves what others have turned when the first turn at a synth %s is undone here", (_, sound, chosen) => {
  const saw = { presetId: "Saw Wave", instrumentId: "Saw Wave", deviceKind: "synth", instrumentSource: sound };
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(saw as never)] }));
  const turn = (name: string, value: number): ProjectOperation => {
    return { type: "device.setParam", trackId, path: `instrument.synth.oscA.${name}`, value };
  };
  edit(store, "turn", turn("fineCents", 20));
  // Takes the states before and after the turn from the receipt stored with the edit, in place of
  // the step that takeBack() recalls.
  const { revert } = readLocalMutationReceipt(findOperationByClientOpId(store, PROJECT_ID, "turn")?.metadata)!;
  const meter = { before: "4/4", after: "4/4" };
  const bases = [{ before: revert.beforeSnapshots, after: revert.afterSnapshots, meter }];
  const command = { kind: "history.restore", direction: "undo", bases } as const;
  applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: "undo", command });
  catchUp(store, ...chosen, turn("level", 0.3));
  // A second round: the undo is replayed over the level that came before and has to leave that
  // alone too.
  catchUp(store, turn("octave", 1));
  // The undone 20 is back at 0, next to the two values that the others have set.
  const oscA = { fineCents: 0, level: 0.3, octave: 1 };
  expect(present(store).tracks).toMatchObject([{ instrumentSource: { synthPatch: { oscA } } }]);
});

it("leaves a copied track as it was heard, with what was set of it, whatever others make of the original", () => {
  const tracks = [testTrack({ presetId: "Sine Wave" })];
  const clips = [testClip({ ravoscript: "N: C4 @2:1 → 1" })];
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips }));
  const [copyId, clipIds] = [testId(62), { [testClip().id]: testId(60) }];
  // The copy is still pending, so it is made again with every catch-up, and by then the original
  // may look different.
  edit(store, "copy", { type: "track.duplicate", sourceTrackId: trackId, newTrackId: copyId, clipIds });
  const set = { instrumentSource: { tone: 0.8 }, pan: 0.5 };
  edit(store, "set", { type: "track.update", trackId: copyId, updates: set as never });
  const copied = () => present(store).clips.find(({ trackId }) => trackId === copyId)?.ravoscript;
  const rewrite = (ravoscript: string): ProjectOperation => {
    return { type: "clip.update", clipId: testClip().id, patch: { ravoscript } };
  };
  catchUp(store, rewrite("N: G4 @2:1 → 1"));
  // The copy keeps the C4 it was made with, not the G4 that the original has by now.
  expect(copied()).toBe("N: C4 @2:1 → 1");
  const updates = { instrumentId: "Warm Bass", presetId: "Warm Bass", muted: true };
  // The first, second and fourth change the original and must not reach the copy. The time
  // signature belongs to the project and does apply to it.
  const others = [
    { type: "track.update", trackId, updates },
    { type: "effect.add", trackId, kind: "reverb" },
    { type: "project.update", updates: { timeSignature: "3/4" } },
    rewrite("N: G4 @2:2 → 1"),
  ] as const;
  expect(catchUp(store, ...others)).not.toHaveProperty("droppedOperations");
  expect(copied()).toBe("N: C4 @2:2 → 1");
  expect(present(store).tracks[1]).toMatchObject({ presetId: "Sine Wave", effects: {}, ...set });
  // The original was muted after the copy was made, so the copy goes on playing.
  expect(present(store).tracks[1]?.muted).toBeFalsy();
});

it("leaves the clips of a copied track in their places when others move the original's", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ startBeat: 8 })] }));
  const [clipId, copyId] = [testClip().id, testId(60)];
  const ids = { newTrackId: testId(62), clipIds: { [clipId]: copyId } };
  edit(store, "copy", { type: "track.duplicate", sourceTrackId: trackId, ...ids });
  catchUp(store, { type: "clip.move", clipId, startBeat: 40 });
  // Sorted by id, so that the order of the clips in the project doesn't matter. The copy stays at
  // 8, where the original was when it was copied.
  expect(
    present(store)
      .clips.map(({ id, startBeat }) => [id, startBeat])
      .sort(),
  ).toEqual([
    [clipId, 40],
    [copyId, 8],
  ]);
});

it("leaves the automation of a copied track as it was when others draw in the original's", () => {
  const [laneId, copyId] = [testId(70), testId(71)];
  const points = [{ timeBeats: 0, value: -6 }];
  const lane = { id: laneId, trackId, target: { kind: "track", trackId, param: "volume" }, points } as const;
  const store = openSeededStore("cloud_backed", testSnapshot({ automationLanes: [lane] }));
  const ids = { newTrackId: testId(62), clipIds: {}, automationLaneIds: { [laneId]: copyId } };
  edit(store, "copy", { type: "track.duplicate", sourceTrackId: trackId, ...ids });
  // Replaces the one point of the original, -6, by -20. The copied lane has to keep the -6 when
  // the copy is made again on top of this.
  catchUp(store, { type: "automation.points.replace", laneId, points: [{ timeBeats: 0, value: -20 }] });
  expect(present(store).automationLanes).toMatchObject([{ points: [{ value: -20 }] }, { id: copyId, points }]);
});

it("copies a track with the clips that it had, whatever another device has put on it since", () => {
  const clips = [testClip({ name: "Verse" })];
  const store = openSeededStore("cloud_backed", testSnapshot({ clips }));
  // Gives new ids to the clips that existed when the track was copied. The one added there has
  // none, and it must neither join the copy nor make the copying fail.
  const [copyId, clipIds] = [testId(62), { [testClip().id]: testId(60) }];
  edit(store, "copy", { type: "track.duplicate", sourceTrackId: trackId, newTrackId: copyId, clipIds });
  const clip = { id: testId(61), trackId, name: "New", startBeat: 8 };
  expect(catchUp(store, { type: "clip.create", clip })).not.toHaveProperty("replayConflict");
  expect(present(store).clips.map((each) => [each.trackId, each.name])).toEqual([
    [trackId, "Verse"],
    [trackId, "New"],
    [copyId, "Verse"],
  ]);
});
