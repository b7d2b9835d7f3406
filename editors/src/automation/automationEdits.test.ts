/*
 * Checks how edits of parameters and edits of lanes go together: what is shown during a gesture,
 * what is written and what becomes a step to undo. The tests share one page and one project and
 * build on each other, so their order matters. The volume lane that one test creates and switches
 * off is switched on again in a later one, and the feedback lane is used by the last two. Steps to
 * undo add up as well, so later tests compare with a count taken before.
 */
import { getAppView } from "@corvane/page/appState";
import { currentHistory } from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  type StudioPage,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import {
  applyParameterEdit,
  getParameterOverlay,
  parameterInteractionSlice,
  previewParameterInteraction,
} from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { applyTrackEffectsEdit } from "../effects/automationBinding/applyTrackEffectsEdit.ts";
import { beginMixerGroupGesture, cancelMixerGroupGesture } from "../mixer/strip/mixerEdits.ts";
import { createAutomationLane, disableAutomationLane, setAutomationLaneEnabled } from "./laneOperations.ts";
import { parameterEditGesture } from "./parameterEditGesture.ts";
import { punchOutLane } from "./recording/punchOut.ts";
import { punchOutNotices } from "./recording/punchOutNotices.ts";

const projectId = testId(810_001);
const trackId = testId(1);
const mixer = { domain: "mixer", trackId } as const;
let page: StudioPage;
let unbind: () => void;

beforeAll(async () => {
  // The callback is dropped, so no animation frame ever runs here. What the tests see in an
  // overlay is there without one.
  vi.stubGlobal("requestAnimationFrame", () => 1);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  page = await openStudioPage();
  unbind = composeStoreSlices(parameterInteractionSlice).bind();
  // The delay is in the track's insert order because the lanes below aim at its parameters.
  await openProject(testProject(projectId, [testTrack(1, { effects: { insertOrder: ["delay"] } })], []));
});
afterAll(async () => {
  unbind();
  await page.close();
  vi.unstubAllGlobals();
});

const track = () => getAppView().entities.tracks.get(trackId);
const lanes = () => [...getAppView().entities.automationLanes.values()];

test("a drag at a control is one step to undo; what is cancelled was never there", async () => {
  const gesture = parameterEditGesture(mixer, "mixer");
  // A commit without a begin leaves nothing behind: the history below holds just the one step of
  // the real drag.
  gesture.commit();
  const generation = gesture.begin();
  // Beginning again within a gesture gives the same generation, so a control may call begin on
  // each move.
  expect(gesture.begin()).toBe(generation);
  previewParameterInteraction(mixer, generation, { pan: 0.5 });
  gesture.commit();
  // Comes after the commit and must not undo it; the pan stays at 0.5.
  gesture.cancel();
  // The overlay goes only some time after the commit, hence the wait. After the cancel further
  // down it is gone at once.
  await vi.waitFor(() => expect(getParameterOverlay(mixer)).toBeUndefined());
  expect(track()).toMatchObject({ pan: 0.5 });
  expect(currentHistory()?.undo).toMatchObject([{ label: "mixer", steps: [{ status: "accepted" }] }]);

  previewParameterInteraction(mixer, gesture.begin(), { pan: -1 });
  gesture.cancel();
  expect(getParameterOverlay(mixer)).toBeUndefined();
  expect([track()?.pan, currentHistory()?.undo.length]).toEqual([0.5, 1]);
});

test("a new lane begins with what the track has", async () => {
  const volume = { kind: "track", trackId, param: "volume" } as const;
  const timeMode = { kind: "effectInstance", trackId, effectInstanceId: "delay", param: "timeMode" } as const;
  // The playhead is put before the start of the song on purpose; the first point still lands on
  // beat 0.
  const create = (laneId: string, target: typeof volume | typeof timeMode, staticValue: number) =>
    createAutomationLane({ projectId, laneId, target, staticValue, playheadBeat: -1 });
  const calls = page.calls.length;
  await expect(create("low", volume, -80)).rejects.toThrow("Cannot seed automation target from invalid static value");
  await expect(create("none", { ...timeMode, param: "unknown" } as never, 0)).rejects.toThrow(
    "Cannot automate unsupported target",
  );
  // Both refusals come before anything is sent, so the count of calls is unchanged.
  expect(page.calls).toHaveLength(calls);

  await create("volume", volume, -6);
  await create("mode", timeMode, 1);
  await expect(create("again", volume, -6)).rejects.toThrow("Duplicate automation target for track");
  expect(lanes()).toMatchObject([
    { id: "volume", trackId, enabled: true, points: [{ timeBeats: 0, value: -6, curveToNext: "linear" }] },
    { id: "mode", points: [{ value: 1, curveToNext: "step" }] },
  ]);
  expect(currentHistory()?.undo.at(-1)?.label).toBe("automation");

  await disableAutomationLane(lanes()[0]);
  const written = page.calls.length;
  // Switching off a lane that is already off writes nothing.
  await disableAutomationLane(lanes()[0]);
  expect([lanes()[0]?.enabled, page.calls.length]).toEqual([false, written]);
});

// Runs without a single await: the overlay must be there in the same turn in which the control is
// taken.
test("a fader or knob that is taken from its lane plays on from there, before the next picture is drawn", () => {
  const drag = beginMixerGroupGesture("volume", new Map([[trackId, 0.3]]));
  // A plan that is built by now has the lane no more.
  expect(getParameterOverlay(mixer)?.value.volume).toBe(0.3);
  cancelMixerGroupGesture(drag);
  expect(getParameterOverlay(mixer)).toBeUndefined();

  const effect = { domain: "effect", trackId } as const;
  const knob = parameterEditGesture(effect, "mixer");
  knob.begin();
  // Deliberately not awaited, since the overlay is read straight after the call.
  void applyParameterEdit(effect, { delay: { feedback: 0.3 } });
  expect(getParameterOverlay(effect)?.value.delay?.feedback).toBe(0.3);
  knob.cancel();
});

test("a drag takes its lane with it: off as one step to undo, and on again when it is cancelled", async () => {
  const target = { kind: "effectInstance", trackId, effectInstanceId: "delay", param: "feedback" } as const;
  await createAutomationLane({ projectId, laneId: "feedback", target, staticValue: 0.3, playheadBeat: 0 });
  const lane = () => getAppView().entities.automationLanes.get("feedback")!;
  const effect = { domain: "effect", trackId } as const;
  const gesture = parameterEditGesture(effect, "mixer");
  const move = (feedback: number) => {
    const generation = gesture.begin();
    // Punches out twice, as two moves within one drag would. The listener still hears of it once
    // for each drag, which makes two after both drags.
    for (let moves = 0; moves < 2; moves++) punchOutLane(lane());
    previewParameterInteraction(effect, generation, { delay: { feedback } });
  };
  const steps = currentHistory()!.undo.length;
  const told = vi.fn<(message: string) => void>();
  const stopListening = punchOutNotices.on(told);

  move(0.6);
  // The lane is already off while the drag is still going on.
  await vi.waitFor(() => expect(lane().enabled).toBe(false));
  gesture.cancel();
  await vi.waitFor(() => expect(lane().enabled).toBe(true));
  // Off and on again cancel out: the history is as long as before.
  expect(currentHistory()?.undo).toHaveLength(steps);

  move(0.7);
  gesture.commit();
  await vi.waitFor(() => expect(getParameterOverlay(effect)).toBeUndefined());
  expect([lane().enabled, track()?.effects?.delay?.feedback]).toEqual([false, 0.7]);
  // The lane going off and the new feedback share one step.
  expect(currentHistory()?.undo).toHaveLength(steps + 1);

  // The control itself hardly shows it.
  expect(told).toHaveBeenCalledTimes(2);
  // An earlier test left this lane off. It has to be on for the fader to take anything from it,
  // which gives the third message.
  await setAutomationLaneEnabled(projectId, "volume", true);
  cancelMixerGroupGesture(beginMixerGroupGesture("volume", new Map([[trackId, 0.3]])));
  expect(told).toHaveBeenCalledTimes(3);
  stopListening();
});

test("a value that is typed, turned by the wheel or reset is undone together with its lane, too", async () => {
  const lane = () => getAppView().entities.automationLanes.get("feedback")!;
  // The drag in the test before left the lane off.
  await setAutomationLaneEnabled(projectId, "feedback", true);
  const steps = currentHistory()!.undo.length;
  // No gesture is open here. The punch-out waits for the edit that follows, and the two make one
  // step.
  punchOutLane(lane());
  await applyTrackEffectsEdit(trackId, { delay: { feedback: 0.4 } });
  expect([lane().enabled, track()?.effects?.delay?.feedback]).toEqual([false, 0.4]);
  expect(currentHistory()?.undo).toHaveLength(steps + 1);
});
