/*
 * Entry for edit_device, with no summary, details or Card of its own.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const editDeviceCard: ToolCallCardEntry = { tool: "edit_device" };
