/*
 * Stores an agent's task list for a chat through one queue keyed by chat id, so reads and writes
 * for a chat don't interleave. A new list from the agent is stored as it comes, while settling and
 * going back first read what is stored and may leave it alone. Going back rebuilds the list from
 * the tool outputs in the messages that remain.
 */
import {
  type AgentTask,
  type AgentTaskListSnapshot,
  createAgentTaskListSnapshot,
  parseAgentTaskListSnapshot,
} from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { type ChatMessage, pauseInProgressTasks } from "../session/chatMessage.ts";
import { MutationQueue } from "../session/mutationQueue.ts";
import type { ReplaceTaskList } from "../tools/coordination/taskListWriter.ts";

interface ChatOfProject {
  readonly chatId: string;
  readonly projectId: string;
}

/** Where the task lists are kept. */
interface TaskListStorage {
  writeTaskList(list: ChatOfProject & { readonly snapshot: AgentTaskListSnapshot }): Promise<void>;
  readTaskList(chat: ChatOfProject): AgentTaskListSnapshot | undefined;
}

interface ChatTaskListWriter {
  readonly replaceTaskList: ReplaceTaskList;
  /** Marks the tasks in progress as paused. */
  settleOpenTasks(chat: ChatOfProject): Promise<void>;
  /** Where later messages were taken away: the agent would go on with what it had planned in them. */
  goBackTo(messages: readonly ChatMessage[], chat: ChatOfProject): Promise<void>;
}

/** Writes a chat's task lists one after the other: each replaces the one before. */
export function createChatTaskListWriter({ writeTaskList, readTaskList }: TaskListStorage): ChatTaskListWriter {
  const writes = new MutationQueue();

  async function write({ chatId, projectId }: ChatOfProject, tasks: readonly AgentTask[]) {
    const snapshot = createAgentTaskListSnapshot(tasks);
    await writeTaskList({ chatId, projectId, snapshot });
    return snapshot;
  }

  return {
    replaceTaskList: (list) => writes.run(list.chatId, () => write(list, list.tasks)),
    settleOpenTasks: (chat) =>
      writes.run(chat.chatId, async () => {
        // The read happens inside the queued step, so it sees the list left by the writes queued
        // before it. Without a stored list it works on no tasks.
        const paused = pauseInProgressTasks(readTaskList(chat)?.tasks ?? []);
        if (paused) await write(chat, paused);
      }),
    goBackTo: (messages, chat) =>
      writes.run(chat.chatId, async () => {
        const tasks = latestTasksOf(messages);
        // A chat that has no stored list gets none here. Otherwise the list is overwritten even
        // when the remaining messages hold no tasks, which stores an empty one.
        if (readTaskList(chat)) await write(chat, pauseInProgressTasks(tasks) ?? tasks);
      }),
  };
}

function latestTasksOf(messages: readonly ChatMessage[]): readonly AgentTask[] {
  const lists = messages.flatMap(({ parts }) =>
    parts.map((part) =>
      part.type === "tool-update_tasks" && "output" in part && isRecord(part.output)
        ? parseAgentTaskListSnapshot(part.output.data)
        : undefined,
    ),
  );
  // Parts are flattened in message order and the last one that parses wins: list A, then list B,
  // then a call without output gives B's tasks.
  return lists.findLast((list) => list !== undefined)?.tasks ?? [];
}
