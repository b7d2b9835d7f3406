import type { ToolCallDescriptor, ToolResults } from "../clientTool.ts";
import { plainToolFailure } from "./resultFamilies.ts";
import { TOOL_CANCELED_ERROR, type ToolResultEnvelope } from "./toolResultEnvelope.ts";

/** For tools that change something besides the project: taken back is nothing of it, and that is said. */
export const irrevertibleToolResults = (
  reason: string,
  operationIds?: readonly string[],
): Pick<ToolResults, "canceled" | "failed" | "staleFailure"> => ({
  canceled: ({ runId, stepId }: ToolCallDescriptor): ToolResultEnvelope => ({
    status: "canceled",
    ...(runId && { runId }),
    ...(stepId && { stepId }),
    ...(operationIds && { operationIds }),
    error: TOOL_CANCELED_ERROR,
    revert: { supported: false, reason },
  }),
  failed: plainToolFailure,
  staleFailure: "canceled",
});
