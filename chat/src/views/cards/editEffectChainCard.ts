/*
 * Entry for edit_effect_chain that gives the tool's name and nothing more.
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const editEffectChainCard: ToolCallCardEntry = { tool: "edit_effect_chain" };
