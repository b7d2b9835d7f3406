/*
 * Checks that both chat loaders go on calling the store by themselves until the chats are listed,
 * with fake timers in place of real waiting. The stubbed load resolves even while it lists
 * nothing, so a failed try shows only in the store's map, which the loaders read after each call.
 */
import { chatSlice, chatStore } from "@corvane/chat/state";
import { sessionSlice, setAuthenticatedUserId } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { loadOpenChats, loadOtherChats } from "./loadChats.ts";

afterEach(() => {
  setAuthenticatedUserId(null);
  vi.restoreAllMocks();
  vi.useRealTimers();
});

it.each([
  { of: "the open project", load: (signal: AbortSignal) => loadOpenChats("song", signal) },
  { of: "the others", load: (signal: AbortSignal) => loadOtherChats(["song"], signal) },
])("lists the chats of $of as soon as the service answers, though the network was never gone", async ({ load }) => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  // With nobody signed in, the loaders would count as done after the first call.
  setAuthenticatedUserId("user");
  onTestFinished(composeStoreSlices(sessionSlice, chatSlice).bind());
  let isReachable = false;
  const loadChatsForProject = vi.fn(async (id: string) => {
    if (isReachable) chatStore.setState({ chatsByProjectId: new Map([[id, []]]) });
    return [];
  });
  chatStore.setState({ loadChatsForProject });

  const leaving = new AbortController();
  const loading = load(leaving.signal);
  await vi.advanceTimersByTimeAsync(3000);
  expect(loadChatsForProject).toHaveBeenCalledTimes(3);
  isReachable = true;
  await vi.advanceTimersByTimeAsync(60_000);
  await loading;
  // The fourth call lists the project and ends the loop, so the rest of the minute brings no
  // fifth.
  expect(loadChatsForProject).toHaveBeenCalledTimes(4);
});
