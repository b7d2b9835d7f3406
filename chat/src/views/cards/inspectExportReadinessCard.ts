/*
 * Tells whether an export can start; anything but a literal true reads as not ready, with its
 * blockers counted.
 */
import { countOf, listOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectExportReadinessCard: ToolCallCardEntry = {
  tool: "inspect_export_readiness",
  summarize: ({ ready, blockers }) =>
    ready === true ? "ready" : `not ready (${countOf(listOf(blockers).length, "blocker")})`,
};
