/*
 * Entry for generate_audio, with no summary, details or Card of its own.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const generateAudioCard: ToolCallCardEntry = { tool: "generate_audio" };
