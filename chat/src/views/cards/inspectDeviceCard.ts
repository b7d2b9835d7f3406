/*
 * Names what is assigned to a device: instrumentId before deviceKind, and "unassigned" when
 * neither is a string.
 */
import { recordOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectDeviceCard: ToolCallCardEntry = {
  tool: "inspect_device",
  summarize({ assigned }) {
    const { instrumentId, deviceKind } = recordOf(assigned) ?? {};
    return [instrumentId, deviceKind].find((name) => typeof name === "string") ?? "unassigned";
  },
};
