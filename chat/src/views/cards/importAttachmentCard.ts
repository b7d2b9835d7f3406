/*
 * Entry for import_attachment that gives the tool's name and nothing more.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const importAttachmentCard: ToolCallCardEntry = { tool: "import_attachment" };
