/*
 * Repairs small chats under the three policies and compares whole results, so an unwanted change
 * to a neighbouring part or message fails too. The fixtures belong together: closed is what the
 * open tool call must become, and notice is the message appended for user u7.
 * cancelledRequestMessageId is also tested by itself, because a second repair finds the earlier
 * notice only if the same id comes out again.
 */
import { describe, expect, it } from "vitest";
import { cancelledRequestMessageId, repairInterruptedChatMessages } from "./messageRepair.ts";

const user = { id: "u7", role: "user", parts: [{ type: "text", text: "Go" }] };
const open = { type: "tool-edit_tracks", state: "input-available", input: {} };
const closed = { ...open, state: "output-error", errorText: "Cancelled" };
const assistant = (...parts: unknown[]) => ({ id: "a", role: "assistant", parts });
const notice = (hadInProgressTools: boolean) => ({
  id: "cancel-u7",
  role: "assistant",
  parts: [{ type: "text", text: "User cancelled request", state: "done" }],
  metadata: { cancelledRequest: true, hadInProgressTools },
});

describe("repairing interrupted messages", () => {
  it("closes what would never finish and leaves the rest", () => {
    // Each entry misses a condition for closing: text may stay streaming, output-available is
    // settled, a tool part without a state doesn't count as open, and suggest_follow_ups ends the
    // turn, whether its name comes from the type or from toolName.
    const untouched = [
      { type: "text", text: "Hm", state: "streaming" },
      { ...open, state: "output-available" },
      { type: "tool-edit_tracks" },
      { type: "tool-suggest_follow_ups", state: "input-available" },
      { type: "dynamic-tool", toolName: "suggest_follow_ups", state: "input-available" },
      null,
    ];
    const messages = [user, assistant({ type: "reasoning" }, open, ...untouched), "damaged"];
    // A deep copy taken before the call, to show that the repair leaves its input as it was.
    const before = structuredClone(messages);
    expect(repairInterruptedChatMessages(messages, "c1", "never")).toEqual({
      messages: [user, assistant({ type: "reasoning", state: "done" }, closed, ...untouched), "damaged"],
      hadInProgressTools: true,
    });
    expect(messages).toEqual(before);
  });

  it("adds one notice, as often as it runs", () => {
    const once = repairInterruptedChatMessages([user, assistant(open)], "c1", "if-in-progress");
    expect(once.messages).toEqual([user, assistant(closed), notice(true)]);
    // The first run closed the tool, so this one finds none in progress. Even "always" adds
    // nothing, since cancel-u7 is already there, and that notice keeps its hadInProgressTools of
    // true.
    expect(repairInterruptedChatMessages(once.messages, "c1", "always").messages).toEqual(once.messages);
  });

  it("adds a notice without open tools only when it always should", () => {
    const messages = [user, assistant({ type: "reasoning", state: "streaming" })];
    expect(repairInterruptedChatMessages(messages, "c1", "if-in-progress").messages).toHaveLength(2);
    expect(repairInterruptedChatMessages(messages, "c1", "always").messages[2]).toEqual(notice(false));
  });

  // Without a usable id the name is made from the chat and the number of user messages: two of
  // them in c7 give cancel-c7-u2. An empty id or chat id counts as absent.
  it.each([
    [[user], "c1", "cancel-u7"],
    [[user, { role: "user" }], "c7", "cancel-c7-u2"],
    [[{ role: "user", id: "" }], "", "cancel-unknown-u1"],
    [[], "", "cancel-unknown-u0"],
  ])("names the notice for the last user message: %j in %j", (messages, chatId, id) => {
    expect(cancelledRequestMessageId(messages, chatId)).toBe(id);
  });
});
