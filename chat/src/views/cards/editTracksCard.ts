/*
 * Entry for edit_tracks, with no summary, details or Card of its own.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const editTracksCard: ToolCallCardEntry = { tool: "edit_tracks" };
