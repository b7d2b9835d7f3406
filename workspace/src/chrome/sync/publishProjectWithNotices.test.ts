/*
 * Checks which notices the user gets when a publication is cancelled, blocked or fails. Each test
 * binds fresh store slices, puts a stub in place of the store's action and compares all calls of
 * `notify`, so an extra notice fails it, too.
 */
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { expect, it, onTestFinished, vi } from "vitest";
import { cancelPublicationWithNotices, publishProjectWithNotices } from "./publishProjectWithNotices.ts";

it("tells the user why a publication couldn't be cancelled", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  // `bind()` gives back what undoes it, and that runs after the test, so no state reaches the next
  // one.
  onTestFinished(composeStoreSlices(sessionSlice, projectSlice).bind());
  const notify = vi.fn();
  const reason = "The project may be published already: without the hosted service, that can't be cancelled";
  // The function under test takes the action from the store when it is called, so replacing it
  // there is enough.
  projectStore.setState({ cancelProjectPublication: () => Promise.reject(new Error(reason)) });
  expect(await cancelPublicationWithNotices("song", notify)).toBe(false);
  expect(notify.mock.calls).toEqual([["warn", reason]]);
});

it("says what holds a publication up without the ids of its sounds", async () => {
  onTestFinished(composeStoreSlices(sessionSlice, projectSlice).bind());
  onTestFinished(() => void vi.unstubAllGlobals());
  // Without a bridge, publishing would end as "unavailable" before it reached the stub.
  vi.stubGlobal("corvaneDesktop", { localProject: { invoke: vi.fn(), on: vi.fn() } });
  const notify = vi.fn();
  const blockingError = "Asset 4124a614-9ed7-47c3-ba63-c353e21bd861 is missing from local storage.";
  projectStore.setState({
    // "blocked" is none of the outcomes that have a notice of their own, so the text of
    // `blockingError` is what gets told.
    publishProject: async () => ({ outcome: "blocked", blockingError, assetIssues: [] }) as never,
  });
  const ensureSession = async () => ({ access_token: "token" }) as never;
  // "started" is the answer for a blocked publication as well, since the attempt was made and the
  // user told.
  expect(await publishProjectWithNotices({ projectId: "song", ensureSession, notify })).toBe("started");
  expect(notify.mock.calls).toEqual([["warn", "Asset is missing from local storage."]]);
});

it("doesn't say that a publication has failed which goes on as soon as the service answers", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(composeStoreSlices(sessionSlice, projectSlice).bind());
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal("corvaneDesktop", { localProject: { invoke: vi.fn(), on: vi.fn() } });
  const notify = vi.fn();
  const ensureSession = async () => ({ access_token: "token" }) as never;
  // The error is the same in both rounds, and the lifecycle alone decides the notice: "publishing"
  // promises that it goes on, "local_only" reports a failure.
  for (const lifecycle of ["publishing", "local_only"]) {
    projectStore.setState({
      projects: [{ id: "song", name: "Song", lifecycle }] as never,
      // A `TypeError` is what `fetch` rejects with when no answer comes. Its own text doesn't
      // appear in the expected notices.
      publishProject: () => Promise.reject(new TypeError("Failed to fetch")),
    });
    await publishProjectWithNotices({ projectId: "song", ensureSession, notify });
  }
  expect(notify.mock.calls).toEqual([
    ["warn", "Corvane can’t be reached right now. Your project will be published as soon as it can be."],
    ["warn", "Failed to publish project. Corvane can’t be reached right now. Check your connection."],
  ]);
});
