/*
 * Entry for edit_project, with no summary, details or Card of its own.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const editProjectCard: ToolCallCardEntry = { tool: "edit_project" };
