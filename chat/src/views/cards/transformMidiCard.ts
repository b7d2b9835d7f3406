/*
 * Ties a card entry to the `transform_midi` tool and sets nothing else.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const transformMidiCard: ToolCallCardEntry = { tool: "transform_midi" };
