/*
 * Entry for edit_arrangement, with no summary, details or Card of its own.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const editArrangementCard: ToolCallCardEntry = { tool: "edit_arrangement" };
