/*
 * Tests persistDeviceEdit on an opened page and project, by the level that the track ends up with
 * and by the labels of the undo steps. Both tests share one project and must run in this order:
 * the second starts from the level of -4 that the first leaves behind.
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
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { parameterEditGesture } from "../../automation/index.ts";
import { persistDeviceEdit } from "./persistDeviceEdit.ts";

const trackId = testId(2);
let page: StudioPage;
let unbind: () => void;
beforeAll(async () => {
  // The callback is dropped and only a handle returned, so work put off to the next frame never
  // runs during these tests.
  vi.stubGlobal("requestAnimationFrame", () => 1);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  page = await openStudioPage();
  unbind = composeStoreSlices(parameterInteractionSlice).bind();
  const tracks = [testTrack(1, { presetId: "Sine Wave" }), testTrack(2, { presetId: "Piano:default" })];
  await openProject(testProject(testId(820_001), tracks, []));
});
afterAll(async () => {
  // Undoes the setup backwards: the slices are unbound and the page closed while the stubbed frame
  // functions are still in place.
  unbind();
  await page.close();
  vi.unstubAllGlobals();
});

/**
 * Reads the view anew at each call, so every expectation sees the level of that moment. It is
 * undefined if the track or its level isn't there.
 */
const levelDb = () => getAppView().entities.tracks.get(trackId)?.instrumentSource?.levelDb;
const undoSteps = () => currentHistory()?.undo.map(({ label }) => label);

test("each change of a sound is a step to undo, and all that a drag changes is one", async () => {
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -3 } });
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -6 } });
  // The same level once more: three calls, but only two steps to undo.
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -6 } });
  expect([levelDb(), undoSteps()]).toEqual([-6, ["device", "device"]]);

  const gesture = parameterEditGesture({ domain: "device", trackId }, "device");
  // From here to the commit, edits are held by the gesture: the view still says -6 and no step is
  // added.
  gesture.begin();
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -5 } });
  // An update can also be a function that returns the change. As the later of the two it decides
  // the level, -4.
  await persistDeviceEdit(trackId, { instrumentSource: () => ({ levelDb: -4 }) });
  expect([levelDb(), undoSteps()]).toEqual([-6, ["device", "device"]]);
  gesture.commit();
  // commit isn't awaited, so the test asks again until the third step is there. That one step
  // covers both edits of the drag.
  await vi.waitFor(() => expect(undoSteps()).toEqual(["device", "device", "device"]));
  expect(levelDb()).toBe(-4);
});

test("a change that the project refuses is told", async () => {
  // Keeps the expected error out of the test output.
  vi.spyOn(console, "error").mockReturnValue();
  // The update throws while it is being worked out. The promise must reject with that same error,
  // and the level must stay at -4.
  const refused = persistDeviceEdit(trackId, {
    instrumentSource: () => {
      throw new Error("refused");
    },
  });
  await expect(refused).rejects.toThrow("refused");
  expect(levelDb()).toBe(-4);
  // A refused change must not block the next one.
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -2 } });
  expect(levelDb()).toBe(-2);
  // When the store can't be read either, nobody knows.
  page.intercept(async () => ({ ok: false, error: { code: "REFUSED", message: "No" } }));
  // With each request answered by a failure, the error is another one: it says that the change may
  // not have been made, not that it wasn't.
  await expect(persistDeviceEdit(trackId, { instrumentSource: { levelDb: -1 } })).rejects.toThrow("may not have been");
  // Ends the refusals before afterAll closes the page.
  page.intercept(null);
});
