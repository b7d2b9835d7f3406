/*
 * Entry for edit_automation that gives the tool's name and nothing more.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const editAutomationCard: ToolCallCardEntry = { tool: "edit_automation" };
