/*
 * Sums up inspect_assets by how many entries its list of assets holds.
 */
import { countOf, listOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectAssetsCard: ToolCallCardEntry = {
  tool: "inspect_assets",
  summarize: ({ assets }) => countOf(listOf(assets).length, "asset"),
};
