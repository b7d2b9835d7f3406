/*
 * Builds the rules for tasks in layers: a single task, the list, and on top of the list both the
 * input of an update and the stored snapshot, so a change to the list rules reaches both.
 * Snapshots are validated when they are created and again when they are read.
 */
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { listOf } from "../attachments/listOf.ts";

export const AGENT_TASK_STATUSES = Object.freeze([
  "pending",
  "in_progress",
  "paused",
  "completed",
  "cancelled",
] as const);
export const AGENT_TASK_LIST_MAX_TASKS = 12;
export const AGENT_TASK_CONTENT_MAX_CHARS = 160;
/**
 * Raising this makes parseAgentTaskListSnapshot give undefined for snapshots stored with the
 * earlier number, since the schema takes this one value only.
 */
export const AGENT_TASK_LIST_SNAPSHOT_VERSION = 1;

export const agentTaskStatusSchema = z.enum(AGENT_TASK_STATUSES);

export const agentTaskSchema = z.strictObject({
  content: z
    .string()
    .trim()
    .check(...textLength(1, AGENT_TASK_CONTENT_MAX_CHARS)),
  status: agentTaskStatusSchema,
});

/**
 * An empty list is valid, and so is one with no task in progress.
 */
export const agentTasksSchema = listOf(agentTaskSchema, 0, AGENT_TASK_LIST_MAX_TASKS).refine(
  (tasks) => tasks.filter(({ status }) => status === "in_progress").length <= 1,
  "tasks may contain at most one in_progress task",
);

export const updateTasksInputSchema = z.strictObject({ tasks: agentTasksSchema });

/** The task list as it is stored with its chat. */
export const agentTaskListSnapshotSchema = z.strictObject({
  version: z.literal(AGENT_TASK_LIST_SNAPSHOT_VERSION),
  tasks: agentTasksSchema,
  updatedAt: z.iso.datetime({ offset: true }),
});

export type AgentTaskStatus = z.infer<typeof agentTaskStatusSchema>;
export type AgentTask = z.infer<typeof agentTaskSchema>;
export type AgentTaskListSnapshot = z.infer<typeof agentTaskListSnapshotSchema>;

/** Throws the schema's error for a list that breaks its rules. */
export function createAgentTaskListSnapshot(
  tasks: readonly AgentTask[],
  updatedAt: string = new Date().toISOString(),
): AgentTaskListSnapshot {
  // The result holds the parsed tasks, so their content is trimmed even where that of the argument
  // isn't.
  return agentTaskListSnapshotSchema.parse({ version: AGENT_TASK_LIST_SNAPSHOT_VERSION, tasks, updatedAt });
}

/**
 * A caller learns only that the value is unusable, not why, as the error is dropped.
 */
export function parseAgentTaskListSnapshot(value: unknown): AgentTaskListSnapshot | undefined {
  return agentTaskListSnapshotSchema.safeParse(value).data;
}
