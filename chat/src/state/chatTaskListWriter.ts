import { type AgentTask, type AgentTaskListSnapshot, createAgentTaskListSnapshot } from "@corvane/agent-contracts";
import { pauseInProgressTasks } from "../session/chatMessage.ts";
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
        const paused = pauseInProgressTasks(readTaskList(chat)?.tasks ?? []);
        if (paused) await write(chat, paused);
      }),
  };
}
