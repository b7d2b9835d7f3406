/*
 * Checks that recorded automation outlives two edits made while its recording is still open. Two
 * lanes of one synth track each get a gesture that is left unsaved. The pan lane is then pointed
 * at the volume, and the cutoff lane goes when the track gets another instrument and comes back
 * with an undo. The steps share one project and one recorder, so their order matters.
 */
import { getAppView } from "@corvane/page/appState";
import { memoryStorage } from "@corvane/page/appState/testing";
import { openProject, openStudioPage, testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import { undoLastChange } from "@corvane/page/project/edit";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import type { AutomationTarget } from "@corvane/sound-catalog";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  automationRecorder,
  automationRecordingSlice,
  createAutomationLane,
  finishAutomationRecording,
} from "../../../automation/index.ts";
import { persistDeviceEdit } from "../../../instruments/index.ts";
import { arrangementLayoutSlice } from "../../layout/arrangementLayoutSlice.ts";
import { retargetAutomationLane, trackTargetOptions } from "./laneEdits.ts";

test("what is recorded stays when its lane gets another target, or its track another instrument and that is undone", async () => {
  vi.stubGlobal("localStorage", memoryStorage());
  // The callback isn't run, so nothing that waits for a frame happens, such as the scrolling to a
  // lane after an edit.
  vi.stubGlobal("requestAnimationFrame", () => 1);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  const slices = [parameterInteractionSlice, transportSlice, automationRecordingSlice, arrangementLayoutSlice] as const;
  onTestFinished(composeStoreSlices(...slices).bind());
  const [projectId, trackId] = [testId(815_006), testId(1)];
  await openProject(testProject(projectId, [testTrack(1, { presetId: "Sine Wave", deviceKind: "synth" })], []));
  // Looks the lane up anew at each call, as an edit may have replaced or removed the record.
  const lane = (id: string) => getAppView().entities.automationLanes.get(id);
  const values = (id: string) => lane(id)?.points.map(({ value }) => value);
  const targets: Record<string, AutomationTarget> = {
    pan: { kind: "track", trackId, param: "pan" },
    cutoff: { kind: "instrument", trackId, param: "filter.cutoffHz" },
  };
  transportStore.getState().setTransportState({ isPlaying: true, currentTime: 0 });
  // Each lane starts at half the value recorded into it, 0.5 under 1 and 250 under 500, so a
  // recorded point can be told from the starting one.
  for (const [laneId, value] of [
    ["pan", 1],
    ["cutoff", 500],
  ] as const) {
    const context = { deviceKind: "synth" } as const;
    const target = targets[laneId]!;
    await createAutomationLane({ projectId, laneId, target, context, staticValue: value / 2, playheadBeat: 0 });
    automationRecorder.ensureSession({ targetKey: laneId, laneId, trackId, projectId, mode: "touch" }, lane(laneId)!);
    automationRecorder.beginGesture(laneId, 4, value);
    automationRecorder.endGesture(laneId, 8, value, "touch");
  }

  const track = getAppView().entities.tracks.get(trackId)!;
  const volume = trackTargetOptions(track).find(({ target }) => target.kind === "track" && target.param === "volume")!;
  const warn = vi.fn();
  // The recording hasn't been finished here, so the edit itself has to save it before the target
  // changes.
  await retargetAutomationLane(track, "pan", volume, warn);
  expect(lane("pan")?.target).toEqual(volume.target);
  // As high as it was recorded.
  expect(Math.max(...values("pan")!)).toBeGreaterThan(values("pan")![0]!);

  // The new instrument takes the cutoff lane away while its session is open. Finishing comes
  // before the undo, so the 500 found afterwards must have been kept with the removed lane.
  await persistDeviceEdit(trackId, { presetId: "Piano:default" });
  expect(lane("cutoff")).toBeUndefined();
  await finishAutomationRecording();
  await undoLastChange();
  expect(values("cutoff")).toContain(500);
  expect(warn).not.toHaveBeenCalled();
});
