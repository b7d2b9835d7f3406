/*
 * Tests how the settlement router claims calls, writes their results and cancels them, against a
 * real headless chat state and a mocked addToolOutput. The mock leaves the state alone, so a
 * changed message shows that the router went through replaceMessage, and a call of the mock shows
 * the path for the last message.
 */
import { expect, it, vi } from "vitest";
import type { ChatMessage } from "../../session/chatMessage.ts";
import { HeadlessChatState } from "../../session/headlessAgentChat.ts";
import { DEFAULT_TOOL_CALL_ORIGIN, ToolCallSettlementRouter } from "./toolCallSettlementRouter.ts";

const reply = (id: string, toolCallId: string): ChatMessage => ({
  id,
  role: "assistant",
  parts: [{ type: "tool-edit_project", toolCallId, state: "input-available", input: { a: 1 } }],
});
const call = (toolCallId: string) => ({ toolCallId, toolName: "edit_project" });

function setUp(...messages: ChatMessage[]) {
  const state = new HeadlessChatState(messages);
  const addToolOutput = vi.fn(async () => {});
  const router = new ToolCallSettlementRouter({
    // Read anew at each call, so a test can swap the whole list in between and the router sees it.
    getMessages: () => state.messages,
    addToolOutput,
    replaceMessage: state.replaceMessage,
  });
  return { state, addToolOutput, router };
}

it("writes a result once, also into a message that is no longer the last, wherever that stands by then", async () => {
  const { state, addToolOutput, router } = setUp(reply("one", "early"), reply("two", "late"));
  expect(router.claimToolCall("early", DEFAULT_TOOL_CALL_ORIGIN).claimed).toBe(true);
  expect(router.claimToolCall("early", DEFAULT_TOOL_CALL_ORIGIN).claimed).toBe(false);
  // Moves the message "one" from index 0 to 1 after the claim has noted its place, so the write
  // has to find it by id.
  state.messages = [{ id: "summary", role: "user", parts: [] }, ...state.messages];
  expect(await router.settleToolOutputOnce(call("early"), "first")).toBe(true);
  expect(await router.settleToolOutputOnce(call("early"), "second")).toBe(false);
  expect(state.messages[1]!.parts).toEqual([
    { type: "tool-edit_project", toolCallId: "early", state: "output-available", input: { a: 1 }, output: "first" },
  ]);
  expect(addToolOutput).not.toHaveBeenCalled();
  await router.settleToolOutputOnce(call("late"), "last");
  expect(addToolOutput).toHaveBeenCalledExactlyOnceWith({ tool: "edit_project", toolCallId: "late", output: "last" });
  // Both calls are settled and go in the first round, which leaves none for the second.
  expect([router.pruneSettledOrigins(), router.pruneSettledOrigins()]).toEqual([2, 0]);
});

it("keeps a result that couldn't be written", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { addToolOutput, router } = setUp(reply("one", "call"));
  // Fails the first write alone; the retry then gets the mock's normal answer.
  addToolOutput.mockRejectedValueOnce(new Error("busy"));
  expect(await router.settleToolOutputOnce(call("call"), "kept")).toBe(false);
  expect(await router.retryFailedSettlement("call")).toBe(true);
  expect(addToolOutput).toHaveBeenLastCalledWith(expect.objectContaining({ output: "kept" }));
});

it("cancels calls that were stopped before they could run", () => {
  const { router } = setUp(reply("one", "call"));
  const origin = { ...DEFAULT_TOOL_CALL_ORIGIN, token: 4 };
  // This call stands in no message, so the lock can reach it just by its token.
  router.claimToolCall("another", origin);
  router.lockPendingToolCallOriginsForCancel(origin);
  // The lock has already made the entry with token 4, and the later claim with 5 doesn't replace
  // that. It is still granted, so that someone answers for the canceled call.
  expect(router.claimToolCall("call", { ...origin, token: 5 })).toMatchObject({
    claimed: true,
    origin: { forceCancel: true, token: 4 },
  });
  expect(router.claimToolCall("another", origin)).toMatchObject({ claimed: false, origin: { forceCancel: true } });
});
