import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { openProject, openStudioPage, testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import { composeStoreSlices } from "@corvane/page/store";
import { expect, it, onTestFinished, vi } from "vitest";
import { createAndOpenNewProject } from "./createAndOpenNewProject.ts";

it("gives a new project its first track also when the user stays in the one that is open", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(projectSlice).bind());
  const [created, open] = [820_001, 820_002].map(testId) as [string, string];
  await openProject(testProject(created, [], []));
  await openProject(testProject(open, [testTrack(1)], []));
  projectStore.setState({ createProject: (async () => ({ id: created, name: "New" })) as never });

  let openAgain: (() => void | Promise<void>) | undefined;
  await createAndOpenNewProject({
    async navigateToProject(_id, _name, afterOpen) {
      openAgain = afterOpen;
      return "cancelled";
    },
    promptForName: async () => ({ action: "create", name: "New" }),
  });
  const tracksOf = async (id: string) =>
    (await getLocalProjectBridge()!.getProjectState(id))!.workingSnapshot.tracks.map(({ name }) => name);
  expect([await tracksOf(created), await tracksOf(open)]).toEqual([["Track 1"], ["Track 1"]]);

  // As when it couldn't be opened, and the user tries that again.
  await openProject(testProject(created, [], []));
  await Promise.resolve(openAgain?.()).catch(() => {});
  expect(await tracksOf(created)).toEqual(["Track 1"]);
});
