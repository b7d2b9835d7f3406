/*
 * Tests the loop handlers and the settings updater without React, on a studio page that is opened
 * once for all tests. Each test opens a project of its own and closes it afterwards. The result is
 * read from the transport, which shows a change before the store has answered, and from the
 * notices that the user gets.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { transportPort } from "../../../appState/ports.ts";
import { closeProjectProjection } from "../../core/adoption/publishProjection.ts";
import { UNSAVED_CHANGE_TEXTS } from "../../core/commands/tellUnsavedSetting.ts";
import { onHistoryNotice } from "../../core/history/historyNotice.ts";
import { openProject, openStudioPage, type StudioPage } from "../../core/testing/openStudioPage.ts";
import { testId, testProject } from "../../core/testing/projects.ts";
import { midiClipWindow } from "../notes/clipWindow.ts";
import { loopRegionHandlers, projectSettingsUpdater } from "./projectSettingHooks.ts";

let page: StudioPage;
let projectId: string;
/**
 * Counted up before each test, so no test meets the settings that an earlier one saved.
 */
let projectNumber = 600_000;

beforeAll(async () => {
  page = await openStudioPage();
});
afterAll(() => page.close());
beforeEach(async () => {
  projectNumber += 1;
  projectId = testId(projectNumber);
  await openProject(testProject(projectId, [], []));
});
afterEach(() => closeProjectProjection(projectId, { wasActive: true }));

it("drags the loop in a clip's beats, never shorter than one", async () => {
  // The clip starts at beat 8 and shows its content from beat 2, so its beat 3 lies at 8 + 3 − 2 =
  // 9 on the timeline.
  const { onLoopChange, onLoopChangeEnd, onLoopChangeCancel } = loopRegionHandlers(
    projectId,
    midiClipWindow({ startBeat: 8, lengthBeats: 4, contentOffsetBeats: 2 }),
  );
  const loop = () => {
    const { loopStart, loopEnd } = transportPort.read().read();
    return [loopStart, loopEnd];
  };
  const before = loop();
  onLoopChange(3, 5);
  expect(loop()).toEqual([9, 11]);
  onLoopChangeCancel();
  expect(loop()).toEqual(before);
  // Start and end are both 9 on the timeline, so the end is pushed to 10.
  onLoopChange(3, 3);
  onLoopChangeEnd();
  expect(loop()).toEqual([9, 10]);
});

it("says so when the store refuses a setting", async () => {
  const error = vi.spyOn(console, "error").mockReturnValue();
  const told = vi.fn();
  const stop = onHistoryNotice(told);
  const isSaved = projectSettingsUpdater(projectId).queueTempoUpdate(90.5);
  // The new tempo shows at once; after the refusal it must fall back to the project's 120.
  expect(transportPort.read().read().tempo).toBe(90.5);
  await vi.waitFor(() => expect(error.mock.calls.join()).toContain("project settings were not saved"));
  expect(transportPort.read().read().tempo).toBe(120);
  expect(await isSaved).toBe(false);
  expect(told).toHaveBeenCalledWith({
    type: "warn",
    message: "The change couldn't be saved. All is as it was before.",
  });
  stop();
  error.mockRestore();
});

it("says that nobody knows whether a setting was saved, and shows it once the store can be read again", async () => {
  const error = vi.spyOn(console, "error").mockReturnValue();
  const told = vi.fn();
  const stop = onHistoryNotice(told);
  let isAnswering = false;
  // The request goes through before the error is thrown, so the store has the change and only the
  // answer is lost.
  page.intercept(async (_, __, send) => {
    const reply = await send();
    if (!isAnswering) throw new Error("The bridge broke");
    return reply;
  });
  projectSettingsUpdater(projectId).queueTempoUpdate(90);
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith({ type: "warn", message: UNSAVED_CHANGE_TEXTS.unknown }));
  // While the outcome is unknown the page shows the last confirmed tempo, not the one asked for.
  expect(transportPort.read().read().tempo).toBe(120);
  isAnswering = true;
  // Once replies arrive again the saved 90 turns up without another update being queued.
  await vi.waitFor(() => expect(transportPort.read().read().tempo).toBe(90));
  stop();
  error.mockRestore();
});
