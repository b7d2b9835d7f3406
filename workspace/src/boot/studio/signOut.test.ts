/*
 * Runs prepareSignOut twice against an agent that is always at work: first the user refuses, then
 * agrees. The stores are bound from their real slices, while the registry, the session and the
 * prompt are fakes that the test can question afterwards.
 */
import { type ChatSessionRegistry, chatActivitySlice, chatSlice, chatStore } from "@corvane/chat/state";
import { sessionSlice, sessionStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { confirmPromptHost } from "@corvane/page/ui";
import { expect, it, onTestFinished, vi } from "vitest";
import { prepareSignOut } from "./useSignOut.ts";

it("asks before a sign-out ends the agent's turn, and leaves word of that in the chat", async () => {
  onTestFinished(composeStoreSlices(sessionSlice, chatSlice, chatActivitySlice).bind());
  sessionStore.setState({ projectId: "song" });
  const saveChatMessages = vi.fn(async () => {});
  chatStore.setState({ saveChatMessages } as object);
  const session = {
    cancel: vi.fn(),
    getSnapshot: () => ({ messages: [{ id: "1", role: "user", parts: [{ type: "text", text: "A bass, please" }] }] }),
    setMessages: () => {},
  };
  const registry = {
    // Stays at one turn even after the cancel, so each time prepareSignOut looks, it finds the
    // agent at work.
    activeGenerationsForProject: () => ["chat"],
    getSession: () => session,
    suppressFollowUpDrain: () => {},
  } as unknown as ChatSessionRegistry;
  // Refuses at first; the second half of the test changes the answer to true.
  const request = vi.fn(async () => false);
  onTestFinished(confirmPromptHost.bind({ request }));

  // One call also shows that a refusal ends the matter: no second question follows.
  expect([await prepareSignOut(registry), request.mock.calls.length]).toEqual([false, 1]);
  expect(session.cancel).not.toHaveBeenCalled();
  request.mockResolvedValue(true);
  expect(await prepareSignOut(registry)).toBe(true);
  expect(session.cancel).toHaveBeenCalledOnce();
  // Searches the saved arguments as text, so the test doesn't depend on where in the message the
  // word stands.
  expect(JSON.stringify(saveChatMessages.mock.lastCall)).toContain("cancelled");
});
