/*
 * Checks with fake timers that the return of the network is not trusted until a request to the
 * service succeeds. The stores are bound with mocked actions, the service fails at first, and an
 * "online" event starts the retries. Only after a successful answer may the project list, the
 * pending chat commands and the chats follow, once each.
 */
import { chatSlice, chatStore } from "@corvane/chat/state";
import { createAgentApiService } from "@corvane/page/api";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import { syncSlice } from "@corvane/page/project/sync";
import { sessionSlice, sessionStore, setAuthenticatedUserId } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { followNetwork } from "./followNetwork.ts";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

it("lets all that waited go on once the service answers, since the network is there before it can be used", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  const page = new EventTarget();
  // An event target takes the place of the global listener registration, so the test can send
  // "online" itself. This has to stand before followNetwork is called, which registers the
  // listener.
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page));
  // Without a user goOn returns at once, which counts as success, and the service would never be
  // asked.
  setAuthenticatedUserId("user");
  onTestFinished(composeStoreSlices(sessionSlice, syncSlice, projectSlice, chatSlice).bind());
  const loadProjects = vi.fn(async () => {});
  const retryPendingChatCommands = vi.fn(async () => ({ attempted: 0, completed: 0, stillPending: 0 }));
  const loadChats = vi.fn(async () => {});
  const waiting = [loadProjects, retryPendingChatCommands, loadChats];
  projectStore.setState({ loadProjects });
  chatStore.setState({ retryPendingChatCommands, loadChats });
  // The chats are loaded only for an open project.
  sessionStore.setState({ projectId: "open" });
  const service = createAgentApiService("http://service.invalid", () => null);
  const listProjects = vi.spyOn(service, "listProjects").mockRejectedValue(new TypeError("Failed to fetch"));

  followNetwork();
  page.dispatchEvent(new Event("online"));
  // Tries fall at 0, 1000 and 3000 ms, as the pause doubles from one second: three calls.
  await vi.advanceTimersByTimeAsync(3000);
  expect(listProjects).toHaveBeenCalledTimes(3);
  for (const step of waiting) expect(step).not.toHaveBeenCalled();
  listProjects.mockResolvedValue({ projects: [] });
  // The next try comes 4000 ms after the third and succeeds, which ends the loop, so the remaining
  // time adds no second round.
  await vi.advanceTimersByTimeAsync(20_000);
  for (const step of waiting) expect(step).toHaveBeenCalledOnce();
});
