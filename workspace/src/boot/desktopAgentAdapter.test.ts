/*
 * Drives flushPendingSync against a project opened by the testing helpers and reads the stored
 * snapshot after each flush. Edits are started without being awaited, so the flush alone has to
 * see them through. The cases run in one test and build on each other: queued renames, queued
 * undos, then a recorded automation gesture together with more renames.
 */
import { automationRecorder, createAutomationLane } from "@corvane/editors/automation";
import { createAgentApiService } from "@corvane/page/api";
import { getAppView } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { getLocalProjectBridge, submitProjectOps } from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { undoLastChange } from "@corvane/page/project/edit";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice } from "@corvane/playback/host";
import { expect, it, onTestFinished, vi } from "vitest";
import { desktopAgentAdapter } from "./desktopAgentAdapter.ts";
import { startProjectClient } from "./projectClient.ts";

it("lets the studio end only when all is stored that was changed until then", async () => {
  // Without a DOM neither global exists, and code that asks for the focused element or checks it
  // with instanceof would throw a ReferenceError.
  vi.stubGlobal("document", { activeElement: null });
  vi.stubGlobal("HTMLInputElement", class {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(transportSlice).bind());
  const projectId = testId(810_002);
  await openProject(testProject(projectId, [testTrack(1)], [testClip(11, 1)]));
  createAgentApiService("http://service.invalid", () => null);
  // flushPendingSync returns at once as long as isProjectClientStarted says no, and would then
  // wait for nothing.
  startProjectClient();

  const rename = (name: string) =>
    submitProjectOps(projectId, [{ type: "clip.update", clipId: testId(11), patch: { name } }], undefined, {
      history: { label: "arrangement" },
    });
  // Flushes before it reads, so a name found here has reached the project bridge and not just the
  // page's own state.
  const stored = async () => {
    await desktopAgentAdapter.flushPendingSync();
    return (await getLocalProjectBridge()!.getProjectState(projectId))!.workingSnapshot;
  };
  const storedName = async () => (await stored()).clips[0].name;
  const tellEditStored = vi.fn();
  Object.assign(desktopBridge()!, { tellEditStored });
  // The last of the four names shows that the flush waited for the whole queue and not just for
  // its first edit.
  for (const name of ["one", "two", "three", "four"]) void rename(name);
  expect(await storedName()).toBe("four");
  expect(tellEditStored).toHaveBeenCalled();
  // Each waits for the one before it.
  for (let press = 0; press < 3; press += 1) void undoLastChange();
  // Three undos lead from "four" by way of "three" and "two" back to "one"; a flush that came too
  // early would find a later name.
  expect(await storedName()).toBe("one");

  // The song still plays: nothing of this is written before it stops.
  const [trackId, laneId, targetKey] = [testId(1), "volume", "key"];
  const target = { kind: "track", trackId, param: "volume" } as const;
  await createAutomationLane({ projectId, laneId, target, staticValue: -6, playheadBeat: 0 });
  const lane = getAppView().entities.automationLanes.get(laneId)!;
  automationRecorder.ensureSession({ targetKey, laneId, trackId, projectId, mode: "touch" }, lane);
  // The gesture holds -20 from 4 to 8 while the lane's static value is -6, so a -20 among the
  // stored lanes can come only from the recording.
  automationRecorder.beginGesture(targetKey, 4, -20);
  automationRecorder.endGesture(targetKey, 8, -20, "touch");
  // Forgets the calls of the earlier flushes, so that the count at the end belongs to the last
  // one.
  tellEditStored.mockClear();
  for (const name of ["five", "six", "seven"]) void rename(name);
  expect(JSON.stringify((await stored()).automationLanes)).toContain("-20");
  // Without a word for five seconds, the studio would end.
  expect(tellEditStored.mock.calls.length).toBeGreaterThan(2);
});
