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
import { bindPlaybackControls } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { bindPlaybackAudioRefresh } from "@corvane/playback/sampler";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { parameterEditGesture } from "../../automation/index.ts";
import { followInstrumentInstalls } from "./followInstrumentInstalls.ts";
import { persistDeviceEdit } from "./persistDeviceEdit.ts";

const trackId = testId(2);
let page: StudioPage;
let unbind: () => void;
beforeAll(async () => {
  vi.stubGlobal("requestAnimationFrame", () => 1);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  page = await openStudioPage();
  unbind = composeStoreSlices(parameterInteractionSlice).bind();
  const tracks = [testTrack(1, { presetId: "Sine Wave" }), testTrack(2, { presetId: "Piano:default" })];
  await openProject(testProject(testId(820_001), tracks, []));
});
afterAll(async () => {
  unbind();
  await page.close();
  vi.unstubAllGlobals();
});

const levelDb = () => getAppView().entities.tracks.get(trackId)?.instrumentSource?.levelDb;
const undoSteps = () => currentHistory()?.undo.map(({ label }) => label);

test("each change of a sound is a step to undo, and all that a drag changes is one", async () => {
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -3 } });
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -6 } });
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -6 } });
  expect([levelDb(), undoSteps()]).toEqual([-6, ["device", "device"]]);

  const gesture = parameterEditGesture({ domain: "device", trackId }, "device");
  gesture.begin();
  await persistDeviceEdit(trackId, { instrumentSource: { levelDb: -5 } });
  await persistDeviceEdit(trackId, { instrumentSource: () => ({ levelDb: -4 }) });
  expect([levelDb(), undoSteps()]).toEqual([-6, ["device", "device"]]);
  gesture.commit();
  await vi.waitFor(() => expect(undoSteps()).toEqual(["device", "device", "device"]));
  expect(levelDb()).toBe(-4);
});

test("a change that the project refuses is told", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const refused = persistDeviceEdit(trackId, {
    instrumentSource: () => {
      throw new Error("refused");
    },
  });
  await expect(refused).rejects.toThrow("Device edit was not saved");
  expect(levelDb()).toBe(-4);
});

test("an instrument that arrives while the song plays is heard at once", async () => {
  const prepareTrack = vi.fn(async () => {});
  const refresh = vi.fn(async () => ({ ok: true }));
  bindPlaybackControls({ prepareTrack } as never);
  const unbindRefresh = bindPlaybackAudioRefresh(refresh);
  const tell = Promise.withResolvers<() => void>();
  vi.spyOn(instrumentInstallService, "subscribe").mockImplementation((listener) => {
    tell.resolve(listener);
    return () => {};
  });
  const records = vi.spyOn(instrumentInstallService, "getAllInstallRecords");
  const installed = vi.spyOn(instrumentInstallService, "isInstalled").mockReturnValue(false);
  records.mockReturnValue([{ instrumentId: "Piano", status: "installing" }] as never);
  followInstrumentInstalls();
  const changed = await tell.promise;
  changed();
  expect(prepareTrack).not.toHaveBeenCalled();
  records.mockReturnValue([]);
  installed.mockReturnValue(true);
  changed();
  changed();
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledOnce());
  expect(refresh).toHaveBeenCalledWith({ reason: "instrument-assign", instrumentTrackIds: [testId(2)] });
  expect(prepareTrack.mock.calls).toEqual([[testId(2)]]);
  unbindRefresh();
  bindPlaybackControls(null);
  vi.restoreAllMocks();
});
