// Over the real store: what hands have recorded gets into the project.
import { RECORDED_SPANS_METADATA_KEY } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import { memoryStorage } from "@corvane/page/appState/testing";
import { openProject, openStudioPage, testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import { deleteTrack, redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  createAutomationLane,
  deleteAutomationLane,
  replaceAutomationLanePoints,
  replaceAutomationLaneTarget,
  submitAutomationOps,
} from "../laneOperations.ts";
import { sampleAutomationValue } from "../sampleAutomationValue.ts";
import { automationRecorder } from "./AutomationRecorder.ts";
import { automationRecordingSlice } from "./automationRecordingSlice.ts";
import { createAutomationControlBinding } from "./controlBinding.ts";
import { readRecordingBeat, restartRecordingBeat } from "./recordingBeat.ts";
import {
  finishAutomationRecording,
  followTransportForRecording,
  keepRestOfLanes,
  recoverAutomation,
  saveRecordedLanes,
} from "./transportRecorder.ts";

/**
 * One storage serves all tests here, so what one leaves behind is there for the next. The first
 * test ends with kept takes still in it, which is why a later one empties it before it begins.
 */
const storage = memoryStorage();
vi.stubGlobal("localStorage", storage);
/**
 * Collects the keys before it reads a text, and answers a copy. So entries can be removed while
 * the list is walked through, and an earlier list still tells what was there after the storage has
 * changed.
 */
const keptTexts = (): readonly (readonly [string, string])[] =>
  Array.from({ length: storage.length }, (_, index) => storage.key(index)!).map((key) => [key, storage.getItem(key)!]);
/**
 * Reads the view anew at each call: a record taken before a write still has the old points. The
 * `!` only quiets the type check, since a deleted lane comes back as undefined, and one test
 * counts on that.
 */
const lane = (id: string) => getAppView().entities.automationLanes.get(id)!;

async function openPage() {
  // Each cleanup is registered as soon as there is something to clean up, so that a test that
  // fails halfway doesn't leave its page or its bound slices to the next one.
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(parameterInteractionSlice, transportSlice, automationRecordingSlice).bind());
  return page;
}

/** The lanes are called "volume" and "pan". */
async function openSongWithLanes(projectId: string, trackId: string) {
  const page = await openPage();
  await openProject(testProject(projectId, [testTrack(1)], []));
  // One lane after the other, each with its static value at beat 0. That makes one point per lane,
  // so a length of 1 later on means that nothing recorded has been written into it.
  for (const param of ["volume", "pan"] as const) {
    const target = { kind: "track", trackId, param } as const;
    await createAutomationLane({ projectId, laneId: param, target, staticValue: 0, playheadBeat: 0 });
  }
  return page;
}

/** As a hand does in Touch. */
function ride(moved: AutomationLaneRecord, [start, end]: readonly [number, number], value: number) {
  // The lane's id serves as the target key, too, so a second ride in the same lane goes by the
  // same key. The value is held level from `start` to `end`, and stays in the recorder until a
  // stop, `saveRecordedLanes` or `finishAutomationRecording` writes it.
  const { id, trackId } = moved;
  const { projectId } = getAppView();
  const recording = { targetKey: id, laneId: id, trackId: trackId!, projectId, mode: "touch" } as const;
  automationRecorder.ensureSession(recording, moved);
  automationRecorder.beginGesture(id, start, value);
  automationRecorder.endGesture(id, end, value, "touch");
}

test("what was recorded is back after the browser was killed while the song played, and only once", async () => {
  const [projectId, trackId] = [testId(815_002), testId(1)];
  const page = await openSongWithLanes(projectId, trackId);
  // The point at 32 lies beyond all that is recorded here. It shows whether the write pass has
  // spared the rest of the lane.
  const drawn = [0, 32].map((timeBeats) => ({ timeBeats, value: -6 }));
  await replaceAutomationLanePoints(projectId, "volume", drawn);

  // Follow the transport only once the project is open. If the project's id differs from the one
  // seen before, the next transport change discards the recording instead of starting it.
  onTestFinished(followTransportForRecording());
  transportStore.getState().setTransportState({ isPlaying: true, currentTime: 0 });
  const recording = { trackId, projectId };
  automationRecorder.ensureSession({ ...recording, targetKey: "held", laneId: "pan", mode: "latch" }, lane("pan"));
  automationRecorder.holdValue("held", 2);
  automationRecorder.beginGesture("held", 2, -0.5);
  const writing = { ...recording, targetKey: "written", laneId: "volume", mode: "write" } as const;
  automationRecorder.ensureSession(writing, lane("volume"));
  automationRecorder.recordWritePoint("written", 4, -20);
  // The song is already playing, so this is neither a start nor a stop and ends up in `goOn`. No
  // take has been kept yet, so the first one doesn't wait for KEEP_INTERVAL_MS: both lanes are
  // kept up to beat 12, and the project isn't touched.
  transportStore.getState().setTransportState({ isPlaying: true, currentTime: 12 });
  const left = keptTexts();
  expect(lane("pan").points).toHaveLength(1);
  // Stands for the killed page: from here on the takes exist only as kept texts.
  // `recoverAutomation` also passes over any take that the recorder is still recording.
  automationRecorder.reset();

  const valuesAt = (id: string, ...beats: number[]) => beats.map((beat) => sampleAutomationValue(lane(id), beat));
  const refusal = { ok: false, error: { code: "INVALID_REQUEST", message: "The disk is full", issues: [] } };
  // Only the channels that change the project are refused. The refusal is no
  // ProjectCommitUnknownError, so `writeLane` keeps the take again, together with the points it
  // was refused over, and the next attempt finds the lane unchanged and writes it.
  page.intercept(async (channel, _, send) => (channel.includes("apply-") ? refusal : send()));
  await expect(recoverAutomation(projectId)).rejects.toThrow("The disk is full");
  page.intercept(null);
  expect((await recoverAutomation(projectId)).map(({ id }) => id).toSorted()).toEqual(["pan", "volume"]);
  // The latch begins at 2 and is held until 12, the beat at which it was kept. Just before it, at
  // 1.9, the lane still has its static 0.
  expect(valuesAt("pan", 1.9, 2, 11.9)).toEqual([0, -0.5, -0.5]);
  // Nobody could undo what a write pass replaces of the rest.
  expect(valuesAt("volume", 4, 30)).toEqual([-20, -6]);
  // `bringIntoProject` forgets a take once `writeLane` has returned, so a successful recovery
  // leaves no text behind.
  expect(storage.length).toBe(0);

  // The browser was killed once more, before it had brought to the disk that this was saved.
  await replaceAutomationLanePoints(projectId, "pan", [{ timeBeats: 0, value: 1 }]);
  // These texts were copied before the refusal, so they name no points to compare the lane with.
  // What marks the take as the same one is its `takeId`, sent again as the request key, and the
  // newer value 1 has to survive.
  for (const [key, text] of left) storage.setItem(key, text);
  await recoverAutomation(projectId);
  expect(valuesAt("pan", 2, 11.9)).toEqual([1, 1]);

  // Another project has been opened before this one had its turn: none of its lanes are there.
  for (const [key, text] of left) storage.setItem(key, text);
  await openProject(testProject(testId(815_003), [testTrack(2)], []));
  await recoverAutomation(projectId);
  // `recoverAutomation` returns before it looks at any take, as another project is open. Otherwise
  // `writeLane` would find no lanes, report them as deleted, and the takes would be forgotten.
  expect(keptTexts()).toEqual(left);
});

test("a write pass leaves the rest of its lane when its project is left, after which nothing can be undone", async () => {
  const [projectId, trackId] = [testId(815_005), testId(1)];
  await openSongWithLanes(projectId, trackId);
  const drawn = [0, 32].map((timeBeats) => ({ timeBeats, value: -6 }));
  await replaceAutomationLanePoints(projectId, "volume", drawn);
  const writing = { targetKey: "written", laneId: "volume", trackId, projectId, mode: "write" } as const;
  automationRecorder.ensureSession(writing, lane("volume"));
  automationRecorder.recordWritePoint("written", 4, -20);
  automationRecorder.recordWritePoint("written", 8, -20);
  // Has to come before the recording is finished: `finishAutomationRecording` collects the lanes
  // and resets the recorder, after which there is no pass left to limit.
  keepRestOfLanes();
  await finishAutomationRecording();
  expect([4, 8, 20, 32].map((beat) => sampleAutomationValue(lane("volume"), beat))).toEqual([-20, -20, -6, -6]);
});

test("what the store refuses when the song stops comes back later, unless its lane has been changed since", async () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => error.mockRestore());
  // Takes left by the first test would otherwise be counted in the check for an empty storage at
  // the end.
  for (const [key] of keptTexts()) storage.removeItem(key);
  const projectId = testId(815_004);
  const page = await openSongWithLanes(projectId, testId(1));
  for (const param of ["volume", "pan"]) ride(lane(param), [4, 8], -1);
  const refusal = { ok: false, error: { code: "INVALID_REQUEST", message: "Your disk is full", issues: [] } };
  page.intercept(async (channel, _, send) => (channel.includes("apply-") ? refusal : send()));
  // The browser's files lie on the same disk.
  const setItem = vi.spyOn(storage, "setItem").mockImplementation(() => {
    throw new Error("The quota has been exceeded");
  });
  // This resolves although both writes fail, since `commitFinalizedAutomation` logs failures and
  // emits a notice instead of throwing. The storage refuses as well, so the takes found below can
  // only have been kept in the page.
  await finishAutomationRecording();
  setItem.mockRestore();
  page.intercept(null);
  expect(lane("pan").points).toHaveLength(1);

  await replaceAutomationLanePoints(projectId, "volume", [{ timeBeats: 0, value: -3 }]);
  // Both takes remember the points they were refused over. Those of "volume" have changed since,
  // so `writeLane` answers false and its take is dropped without being written; "pan" is as it was
  // and gets its recording.
  expect((await recoverAutomation(projectId)).map(({ id }) => id)).toEqual(["pan"]);
  expect([sampleAutomationValue(lane("pan"), 4), sampleAutomationValue(lane("volume"), 4)]).toEqual([-1, -3]);
  expect(storage.length).toBe(0);
});

test("what was recorded is saved when the studio goes while the song plays, but not in a lane of other values", async () => {
  const page = await openPage();
  const [projectId, trackId, laneId] = [testId(815_001), testId(1), "volume"];
  await openProject(testProject(projectId, [testTrack(1), testTrack(2, { pan: -0.5 })], []));
  const target = { kind: "track", trackId, param: "volume" } as const;
  await createAutomationLane({ projectId, laneId, target, staticValue: -6, playheadBeat: 0 });

  const unfollow = followTransportForRecording();
  transportStore.getState().setTransportState({ isPlaying: true, currentTime: 0 });
  automationRecorder.ensureSession({ targetKey: "key", laneId, trackId, projectId, mode: "touch" }, lane(laneId));
  automationRecorder.beginGesture("key", 4, -20);
  automationRecorder.endGesture("key", 8, -20, "touch");
  // Ending the following while the song plays works like a stop: the recording is collected at
  // once, and its write is left pending. `finishAutomationRecording` then waits for that write.
  unfollow();
  const sent: unknown[] = [];
  page.intercept((_, [request], send) => {
    sent.push(request);
    return send();
  });
  await finishAutomationRecording();
  page.intercept(null);
  // Whoever rides the same bars elsewhere hears one of the two, and not a mixture.
  expect(sent).toContainEqual(expect.objectContaining({ metadata: { [RECORDED_SPANS_METADATA_KEY]: [[4, 8]] } }));
  expect(lane(laneId).points).toContainEqual(expect.objectContaining({ timeBeats: 4, value: -20 }));
  expect(automationRecorder.hasSessions()).toBe(false);

  // The lane gets to move something else while it is being recorded.
  automationRecorder.ensureSession({ targetKey: "key", laneId, trackId, projectId, mode: "touch" }, lane(laneId));
  // The gesture is left open on purpose: `closeGestures` ends it at the stop beat. By then the
  // lane's target key differs from the recorded one, so `writeLane` throws, and a volume of -30
  // doesn't get into a pan lane.
  automationRecorder.beginGesture("key", 4, -30);
  await replaceAutomationLaneTarget({
    projectId,
    lane: lane(laneId),
    target: { kind: "track", trackId, param: "pan" },
  });
  // Read after the target has changed, so that only a recording written by mistake could make a
  // difference.
  const { points } = lane(laneId);
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => error.mockRestore());
  await finishAutomationRecording();
  expect(lane(laneId).points).toEqual(points);

  // The agent makes lanes without points, which leave the track as it is.
  const pan = testLane("pan", { kind: "track", trackId: testId(2), param: "pan" });
  await submitAutomationOps(projectId, [{ type: "automation.lane.create", lane: pan }]);
  const state = { mode: "touch", isPlaying: true, isWriteEnabled: true, gestureActiveRef: { current: false } } as const;
  const control = createAutomationControlBinding({
    ...state,
    trackId: testId(2),
    target: pan.target,
    lane: pan,
    liveApply: () => {},
  });
  // The playhead is set first, because the beat is read during the move. Nobody follows the
  // transport any more, so setting it has no other effect on the recording.
  const moveAt = (beat: number, move: () => void) => {
    transportStore.setState({ playheadPosition: beat });
    move();
  };
  // The beat read last outlives a recording. Without this, a smaller beat would be taken for a
  // jump back.
  restartRecordingBeat();
  const isNext = [automationRecorder.isNextToUndo()];
  moveAt(4, () => control.onGestureStart(1));
  moveAt(8, () => control.onGestureEnd(1));
  isNext.push(automationRecorder.isNextToUndo());
  // What the user has done since is undone first, and can be redone when the song has stopped.
  await replaceAutomationLanePoints(projectId, laneId, [{ timeBeats: 0, value: 0.25 }]);
  isNext.push(automationRecorder.isNextToUndo());
  // Takes back the newer edit and leaves the recording alone. The recording is written only
  // afterwards, and that must not cost the user the redo.
  await undoLastChange();
  expect(lane(laneId).points).toEqual(points);
  await finishAutomationRecording();
  await redoLastChange();
  expect(lane(laneId).points).toEqual([expect.objectContaining({ value: 0.25 })]);
  expect([...isNext, automationRecorder.isNextToUndo()]).toEqual([false, true, false, false]);
  const recorded = lane("pan");
  // The lane had no points, so outside the touch from 4 to 8 it has to give the track's own pan of
  // -0.5. At 8 the hand has let go, and the value is back.
  expect([0, 3.9, 5, 7.9, 8, 20].map((beat) => sampleAutomationValue(recorded, beat))).toEqual([
    -0.5, -0.5, 1, 1, -0.5, -0.5,
  ]);

  // A latch goes on through a loop, and stops there before its first move.
  await replaceAutomationLanePoints(projectId, "pan", []);
  const latched = createAutomationControlBinding({
    ...state,
    mode: "latch",
    trackId: testId(2),
    target: pan.target,
    lane: pan,
    liveApply: () => {},
  });
  restartRecordingBeat();
  moveAt(8, () => latched.onGestureStart(1));
  moveAt(12, () => latched.onGestureEnd(1));
  // From 12 to 0 is more than JUMP_BEATS, so `readRecordingBeat` closes what was recorded and lets
  // the latch go on from 0. The next read, at 2, becomes the stop beat: the lane has 1 from 0 to 2
  // and from 8 to 12, and -0.5 between them.
  moveAt(0, readRecordingBeat);
  moveAt(2, readRecordingBeat);
  await finishAutomationRecording();
  const looped = lane("pan");
  expect([1, 2.1, 7.9, 9].map((beat) => sampleAutomationValue(looped, beat))).toEqual([1, -0.5, -0.5, 1]);
});

test("a song that stops in a loop, before the place where it started, leaves the lane between them as it was", async () => {
  const [projectId, trackId] = [testId(815_006), testId(1)];
  await openSongWithLanes(projectId, trackId);
  await replaceAutomationLanePoints(projectId, "volume", [{ timeBeats: 0, value: -6 }]);
  onTestFinished(followTransportForRecording());
  const { setTransportState } = transportStore.getState();
  setTransportState({ isPlaying: true, currentTime: 8 });
  setTransportState({ isPlaying: true, currentTime: 1 });
  const held = { targetKey: "held", laneId: "volume", trackId, projectId, mode: "touch" } as const;
  // The hand takes hold only after the song has gone from 8 back to 1, so the whole touch lies in
  // the second round.
  automationRecorder.ensureSession(held, lane("volume"));
  automationRecorder.beginGesture("held", 1, -20);
  setTransportState({ isPlaying: true, currentTime: 4 });
  // The playhead returns to its start.
  setTransportState({ isPlaying: false, currentTime: 8 });
  await finishAutomationRecording();
  // The stop beat has to be 4, the last one read while the song played, and not 8, where the
  // playhead is by then. With 8, the held -20 would also cover beats 5 and 7.
  expect([3, 5, 7].map((beat) => sampleAutomationValue(lane("volume"), beat))).toEqual([-20, -6, -6]);
});

test("a track or lane that is deleted while the song plays comes back with what was recorded until then", async () => {
  await openPage();
  const projectId = testId(815_005);
  await openProject(testProject(projectId, [testTrack(1), testTrack(2), testTrack(3)], []));
  onTestFinished(followTransportForRecording());
  const trackIds = [testId(1), testId(2), testId(3)] as const;
  for (const trackId of trackIds) {
    const target = { kind: "track", trackId, param: "volume" } as const;
    await createAutomationLane({ projectId, laneId: trackId, target, staticValue: 0, playheadBeat: 0 });
  }
  transportStore.getState().setTransportState({ isPlaying: true, currentTime: 0 });
  for (const trackId of trackIds) ride(lane(trackId), [4, 8], -20);
  const [track, own, other] = trackIds;
  // Has to run while the lane still exists, since `writeLane` saves nothing for a lane it can't
  // find. Only the matching lanes are taken out of the recorder; the others go on recording, so
  // the third still has its single point below.
  saveRecordedLanes(({ trackId }) => trackId === track);
  await deleteTrack(track);
  saveRecordedLanes(({ id }) => id === own);
  await deleteAutomationLane(projectId, own);
  expect([lane(track), lane(own), lane(other).points.length]).toEqual([undefined, undefined, 1]);
  transportStore.getState().setTransportState({ isPlaying: false });
  await finishAutomationRecording();
  // The third lane is written last, yet two undos bring back the lane and the track. Its recording
  // has its place in the history from the time it was moved, before both deletions.
  await undoLastChange();
  await undoLastChange();
  expect(trackIds.map((id) => sampleAutomationValue(lane(id), 4))).toEqual([-20, -20, -20]);
});

test("of several lanes, the one that was moved last while the song played is undone first", async () => {
  await openSongWithLanes(testId(815_006), testId(1));
  ride(lane("pan"), [4, 6], -1);
  ride(lane("volume"), [8, 10], -1);
  ride(lane("pan"), [12, 14], -1);
  await finishAutomationRecording();
  await undoLastChange();
  // Both rides of "pan" are one take and go with one undo, back to the single point. "volume" was
  // moved between them and keeps its recording.
  expect([lane("pan").points.length, lane("volume").points.length > 1]).toEqual([1, true]);
});
