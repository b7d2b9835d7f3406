import { createAgentApiService } from "@corvane/page/api";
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
import { expect, it, onTestFinished, vi } from "vitest";
import { desktopAgentAdapter } from "./desktopAgentAdapter.ts";
import { startProjectClient } from "./projectClient.ts";

it("lets the studio end only when all is stored that was changed until then", async () => {
  vi.stubGlobal("document", { activeElement: null });
  vi.stubGlobal("HTMLInputElement", class {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  const projectId = testId(810_002);
  await openProject(testProject(projectId, [testTrack(1)], [testClip(11, 1)]));
  createAgentApiService("http://service.invalid", () => null);
  startProjectClient();

  const rename = (name: string) =>
    submitProjectOps(projectId, [{ type: "clip.update", clipId: testId(11), patch: { name } }], undefined, {
      history: { label: "arrangement" },
    });
  const storedName = async () => {
    await desktopAgentAdapter.flushPendingSync();
    return (await getLocalProjectBridge()?.getProjectState(projectId))?.workingSnapshot.clips[0].name;
  };
  for (const name of ["one", "two", "three", "four"]) void rename(name);
  expect(await storedName()).toBe("four");
  // Each waits for the one before it.
  for (let press = 0; press < 3; press += 1) void undoLastChange();
  expect(await storedName()).toBe("one");
});
