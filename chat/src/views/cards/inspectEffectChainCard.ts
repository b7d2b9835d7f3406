/*
 * Sums up inspect_effect_chain by how many entries its list of effects holds.
 */
import { countOf, listOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectEffectChainCard: ToolCallCardEntry = {
  tool: "inspect_effect_chain",
  summarize: ({ effects }) => countOf(listOf(effects).length, "effect"),
};
