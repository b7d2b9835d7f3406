import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { expect, it, onTestFinished, vi } from "vitest";
import { cancelPublicationWithNotices } from "./publishProjectWithNotices.ts";

it("tells the user why a publication couldn't be cancelled", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(composeStoreSlices(sessionSlice, projectSlice).bind());
  const notify = vi.fn();
  const reason = "The project may be published already: without the hosted service, that can't be cancelled";
  projectStore.setState({ cancelProjectPublication: () => Promise.reject(new Error(reason)) });
  expect(await cancelPublicationWithNotices("song", notify)).toBe(false);
  expect(notify.mock.calls).toEqual([["warn", reason]]);
});
