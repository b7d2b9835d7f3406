/*
 * Checks how the hosted service's project list is merged into the local catalog, and how catalog
 * entries become entries of the project list. The first test runs against a studio page whose
 * recorded calls show how often a merge was asked for; the second needs only plain objects. The
 * signed-in user is shared state, set for the whole file and changed for a moment within the first
 * test.
 */
import type { CatalogEntry } from "@corvane/agent";
import { afterAll, beforeAll, expect, it } from "vitest";
import { setAuthenticatedUserId } from "../../../session/authenticatedUser.ts";
import { openStudioPage, type StudioPage } from "../testing/openStudioPage.ts";
import { createLocalProject, isCloudOutboxDrainable } from "./catalogClient.ts";
import { mergeCloudProjectList } from "./cloudProjectList.ts";
import { toProjectListEntry, withCarriedCounts } from "./projectListEntry.ts";

let page: StudioPage;
beforeAll(async () => {
  page = await openStudioPage();
  setAuthenticatedUserId("me");
});
afterAll(async () => {
  // The user is reset as well, since it is kept outside the page.
  setAuthenticatedUserId(null);
  await page.close();
});

it("takes in what the hosted service has, once, and leaves what began on this device alone", async () => {
  const { catalog: local } = await createLocalProject({ name: "Mine" });
  // The first has the local project's id under another name, the second a name with spaces around
  // it.
  const cloud = [
    { id: local.projectId, name: "Other name", revision: 3 },
    { id: "cloud", name: " Song ", revision: 7 },
  ];
  const merges = () => page.calls.filter((call) => call.startsWith("merge")).length;
  const entries = new Map((await mergeCloudProjectList(cloud)).map((entry) => [entry.projectId, entry]));
  expect(entries.get(local.projectId)).toMatchObject({ name: "Mine", lifecycle: "local_only" });
  const song = entries.get("cloud") as CatalogEntry;
  expect(song).toMatchObject({ name: "Song", lifecycle: "cloud_backed", remoteRevision: 7, ownerUserId: "me" });
  expect(Math.abs(Date.now() - song.updatedAt)).toBeLessThan(10_000);
  await mergeCloudProjectList(cloud);
  // Still one after two rounds: the local project never caused a merge, and revision 7 of the
  // other was known already. Only revision 8 below brings the second.
  expect(merges()).toBe(1);
  await mergeCloudProjectList([{ ...cloud[1], revision: 8 }]);
  expect(merges()).toBe(2);

  // Null stands for a project that the catalog doesn't know, which isn't held back; a project that
  // is local only is.
  expect([song, local, null].map(isCloudOutboxDrainable)).toEqual([true, false, true]);
  setAuthenticatedUserId("somebody else");
  expect(isCloudOutboxDrainable(song)).toBe(false);
  setAuthenticatedUserId("me");
});

it("fills counts that the catalog lacks from the earlier list", () => {
  const earlier = [{ id: "a", trackCount: 3, chatCount: 2 }];
  const carried = (entry: object) => withCarriedCounts([{ id: "a", ...entry }], earlier)[0];
  expect(carried({})).toEqual({ id: "a", trackCount: 3, chatCount: 2 });
  // One count of its own is enough for nothing to be carried over: chatCount becomes 0, not the
  // earlier 2.
  expect(carried({ trackCount: 1 })).toEqual({ id: "a", trackCount: 1, chatCount: 0 });
  const entry = {
    projectId: "a",
    name: "A",
    lifecycle: "cloud_backed",
    remoteRevision: null,
    openedAt: null,
    updatedAt: 0,
  };
  // The missing counts aren't filled with zeros here. An undefined property would pass, since
  // toEqual ignores those.
  expect(toProjectListEntry(entry as CatalogEntry)).toEqual({
    id: "a",
    name: "A",
    description: null,
    lifecycle: "cloud_backed",
    updatedAt: "1970-01-01T00:00:00.000Z",
  });
});
