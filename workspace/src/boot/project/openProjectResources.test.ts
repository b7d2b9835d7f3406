/*
 * Checks the two questions that decide whether opening a project is given up: whether a failed
 * boot is hopeless, and whether a listed project has lost its contents. Both depend on whether the
 * session has an accepted state, so a session that was merely started is set against one opened
 * with a project.
 */
import { AgentApiError } from "@corvane/page/api";
import { currentProjectSession, startProjectSession } from "@corvane/page/project/core";
import { openProject, openStudioPage, testId, testProject } from "@corvane/page/project/core/testing";
import { expect, it, onTestFinished } from "vitest";
import { isHopelessBoot, isLostProject } from "./openProjectResources.ts";

it("asks on for a project that was loaded, whoever refuses it on the way, as a hotel's sign-in page does", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  const refused = new AgentApiError("Forbidden", { status: 403 });
  const projectId = testId(810_001);
  // A session that was just started has no accepted state, so a 403 is final.
  expect(isHopelessBoot(startProjectSession(projectId), refused)).toBe(true);
  await openProject(testProject(projectId, [], []));
  // Opening has made a session with contents, and this is the one to ask.
  const session = currentProjectSession()!;
  // The same 403 no longer counts, because the device now has something to work on.
  expect([refused, new TypeError("fetch failed")].map((error) => isHopelessBoot(session, error))).toEqual([
    false,
    false,
  ]);
});

it("gives up a project that is only here, and of which the store has nothing", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  const [lost, published, whole] = [810_002, 810_003, 810_004].map(testId) as [string, string, string];
  const listed = { name: "Song", updatedAt: "2026-01-01T00:00:00.000Z" };
  const projects = [
    { ...listed, id: lost, lifecycle: "local_only" as const },
    { ...listed, id: published, lifecycle: "cloud_backed" as const },
    { ...listed, id: whole, lifecycle: "local_only" as const },
  ];
  // Local only and without an accepted state: both conditions hold.
  expect(isLostProject(startProjectSession(lost), projects)).toBe(true);
  // The service still has it.
  expect(isLostProject(startProjectSession(published), projects)).toBe(false);
  await openProject(testProject(whole, [], []));
  // Also local only, but its contents were opened, so it isn't lost.
  expect(isLostProject(currentProjectSession()!, projects)).toBe(false);
});
