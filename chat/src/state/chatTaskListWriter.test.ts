/*
 * Checks the task list writer against a small store in memory. The first test covers the order of
 * writes within one chat and its independence from other chats, the second the return to a list
 * found in earlier messages.
 */
import { type AgentTaskListSnapshot, createAgentTaskListSnapshot } from "@corvane/agent-contracts";
import { expect, it } from "vitest";
import type { ChatMessage } from "../session/chatMessage.ts";
import { createChatTaskListWriter } from "./chatTaskListWriter.ts";

it("writes a chat's lists in their order, also after one that was slow or has failed", async () => {
  const written: string[] = [];
  const kept = new Map<string, AgentTaskListSnapshot>();
  const slow = Promise.withResolvers<void>();
  const writer = createChatTaskListWriter({
    async writeTaskList({ chatId, snapshot }) {
      const text = snapshot.tasks.map(({ content, status }) => `${content} ${status}`).join();
      // Only the first write hangs, until the test rejects it.
      if (text.startsWith("First")) await slow.promise;
      written.push(`${chatId}: ${text}`);
      kept.set(chatId, snapshot);
    },
    readTaskList: ({ chatId }) => kept.get(chatId),
  });
  const write = (chatId: string, content: string) =>
    writer.replaceTaskList({ chatId, projectId: "song", tasks: [{ content, status: "in_progress" }] });
  const first = write("a", "First");
  const second = write("a", "Second");
  const settled = writer.settleOpenTasks({ chatId: "a", projectId: "song" });
  // Finishes while chat a is still held up, so one chat's queue doesn't block another's.
  await write("b", "Other");
  slow.reject(new Error("Gone"));
  await expect(first).rejects.toThrow("Gone");
  // Version 1, because the failed write never reached the store and Second found no list before
  // it.
  expect(await second).toMatchObject({ version: 1, tasks: [{ content: "Second" }] });
  await settled;
  // Nothing is open any more, so no fourth entry is written.
  await writer.settleOpenTasks({ chatId: "a", projectId: "song" });
  expect(written).toEqual(["b: Other in_progress", "a: Second in_progress", "a: Second paused"]);
});

it("goes back to the list that the messages before had", async () => {
  const list = (content: string) => createAgentTaskListSnapshot([{ content, status: "in_progress" }]);
  const planned = (content: string): ChatMessage => {
    const call = { type: "tool-update_tasks", toolCallId: content, state: "output-available", input: {} } as const;
    return { id: content, role: "assistant", parts: [{ ...call, output: { status: "success", data: list(content) } }] };
  };
  let kept: AgentTaskListSnapshot | undefined;
  const writer = createChatTaskListWriter({
    async writeTaskList({ snapshot }) {
      kept = snapshot;
    },
    readTaskList: () => kept,
  });
  const chat = { chatId: "a", projectId: "song" };
  // Without a list in the messages or the store, nothing is written.
  await writer.goBackTo([], chat);
  expect(kept).toBeUndefined();
  kept = list("Outro");
  // The last message's list wins, and its running task comes back paused.
  await writer.goBackTo([planned("Verse"), planned("Intro")], chat);
  expect(kept.tasks).toEqual([{ content: "Intro", status: "paused" }]);
  // A stored list that no message accounts for is replaced by an empty one.
  await writer.goBackTo([], chat);
  expect(kept.tasks).toEqual([]);
});
