/*
 * Entry for edit_ravoscript that gives the tool's name and nothing more.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const editRavoscriptCard: ToolCallCardEntry = { tool: "edit_ravoscript" };
