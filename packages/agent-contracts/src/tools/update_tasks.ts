/*
 * Lets an agent keep the chat's task list, with a hidden card and no writes declared for the
 * project.
 */
import { updateTasksInputSchema } from "../conversation/taskList.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * A call replaces the whole list, so a task that is left out is gone: to finish one of three
 * tasks, send all three again, in order, with the one status changed.
 */
export const updateTasksTool = defineTool({
  name: "update_tasks",
  order: 220,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "hidden" },
  inputSchema: updateTasksInputSchema,
  description: [
    `${TOOL.update_tasks} replaces the chat's whole ordered task list. It coordinates only: it neither approves work nor authorizes changes.`,
    "Use it for genuinely multi-step work; skip it for trivial or single-step requests.",
    'While work is active, keep exactly one task "in_progress".',
    'Mark a task "completed" only after its work and its verification are finished; mark it "cancelled" when you choose to drop it.',
    'A "paused" task was interrupted by a stop or a failure. When work continues, set it back to "in_progress" instead of creating a new task.',
    "Do not repeat the whole task panel in prose.",
  ].join("\n"),
});
