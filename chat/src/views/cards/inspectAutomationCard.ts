/*
 * Sums up inspect_automation by how many entries its list of lanes holds.
 */
import { countOf, listOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectAutomationCard: ToolCallCardEntry = {
  tool: "inspect_automation",
  summarize: ({ lanes }) => countOf(listOf(lanes).length, "lane"),
};
