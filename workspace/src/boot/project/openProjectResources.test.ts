import { AgentApiError } from "@corvane/page/api";
import { currentProjectSession, startProjectSession } from "@corvane/page/project/core";
import { openProject, openStudioPage, testId, testProject } from "@corvane/page/project/core/testing";
import { expect, it, onTestFinished } from "vitest";
import { isHopelessBoot } from "./openProjectResources.ts";

it("asks on for a project that was loaded, whoever refuses it on the way, as a hotel's sign-in page does", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  const refused = new AgentApiError("Forbidden", { status: 403 });
  const projectId = testId(810_001);
  expect(isHopelessBoot(startProjectSession(projectId), refused)).toBe(true);
  await openProject(testProject(projectId, [], []));
  const session = currentProjectSession()!;
  expect([refused, new TypeError("fetch failed")].map((error) => isHopelessBoot(session, error))).toEqual([
    false,
    false,
  ]);
});
