/*
 * Ties a card entry to the `update_tasks` tool and sets nothing else.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const updateTasksCard: ToolCallCardEntry = { tool: "update_tasks" };
