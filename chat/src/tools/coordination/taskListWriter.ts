import type { AgentTask } from "@corvane/agent-contracts";

/** Stores a chat's task list in place of its earlier one, and answers what is stored. */
export type ReplaceTaskList = (list: {
  readonly chatId: string;
  readonly projectId: string;
  readonly tasks: readonly AgentTask[];
}) => Promise<object>;
