/*
 * Drives followPageLife with made-up window and document targets and fake time, and reads the
 * outcome from the sync status and the number of boots. Each test gets fresh targets, freshly
 * bound stores and its own abort controller. The cases cover retries across two returns of the
 * network, a refusal that ends them, and a conflict that survives being offline.
 */
import { syncSlice, syncStore } from "@corvane/page/project/sync";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { followPageLife } from "./followPageLife.ts";

let page: EventTarget;
let closing: AbortController;
const tell = (event: string) => page.dispatchEvent(new Event(event));
const status = () => syncStore.getState().projectSyncStatus;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  page = new EventTarget();
  // The listeners are put on the global window and document when followPageLife is called, so both
  // must be replaced before.
  vi.stubGlobal("window", page);
  vi.stubGlobal("document", new EventTarget());
  closing = new AbortController();
  // Vitest runs a function returned from beforeEach as cleanup, which here unbinds the stores.
  return composeStoreSlices(sessionSlice, syncSlice).bind();
});
afterEach(() => {
  // Takes the listeners away and ends retries that are still waiting, so none runs on into the
  // next test.
  closing.abort();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

it("catches up with the service until that works, since the network is there before it can be used", async () => {
  let isReachable = false;
  const boot = vi.fn(async () => {
    if (!isReachable) throw new Error("fetch failed");
  });
  followPageLife(boot, closing.signal);
  tell("offline");
  expect(status()).toBe("offline");
  tell("online");
  expect(status()).toBe("syncing");
  await vi.advanceTimersByTimeAsync(3000);
  expect(boot).toHaveBeenCalledTimes(3);

  // Each return of the network begins anew, and ends what the one before has begun.
  tell("offline");
  // Going offline has ended the pause before the fourth try, so the count stays at 3. These 20
  // seconds are also less than the minute after which resumeSyncAfterIdle would add a boot of its
  // own.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(boot).toHaveBeenCalledTimes(3);
  tell("online");
  // The event has already called boot synchronously, so the fourth call still fails. The fifth,
  // one second later, succeeds and is the last.
  isReachable = true;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(boot).toHaveBeenCalledTimes(5);
});

it("doesn't ask again for a project that the service has refused", async () => {
  const boot = vi.fn(() => Promise.reject(new Error("API request failed (403)")));
  followPageLife(boot, closing.signal, () => true);
  tell("online");
  // Time enough for four more tries, at 1, 3, 7 and 15 seconds, if the refusal didn't end the
  // loop.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(boot).toHaveBeenCalledTimes(1);
});

it("goes on showing a conflict once the network is back", () => {
  const { setProjectConflictContext, setProjectSyncStatus } = syncStore.getState();
  setProjectConflictContext({ conflictedClientOpIds: ["a", "b"], reason: "why", occurredAt: 1 });
  setProjectSyncStatus("conflict", 2);
  followPageLife(async () => {}, closing.signal);
  tell("offline");
  expect(status()).toBe("offline");
  tell("online");
  // Offline has set the count to 0. The 2 comes back from the number of operation ids in the
  // stored context.
  expect(syncStore.getState()).toMatchObject({ projectSyncStatus: "conflict", projectSyncPendingCount: 2 });
});
