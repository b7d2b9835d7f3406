/*
 * Answers with the state of the transport as the port gives it. The reading goes through
 * inspectAfterRead, which gets the read itself, the generation found in what was read, and the
 * function that shapes the answer.
 */
import { inspectTransportInputSchema } from "@corvane/agent-contracts";
import { defineClientTool } from "../clientTool.ts";
import { sortToolWarnings, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { inspectAfterRead } from "./inspectAfterRead.ts";
import { adaptInspectToolRun, beginInspectTool, type InspectToolContext } from "./inspectCall.ts";

export const inspectTransportToolEntry = defineClientTool({
  tool: "inspect_transport",
  run: adaptInspectToolRun(inspectTransportInputSchema, runInspectTransport),
  results: inspectToolResults,
});

export async function runInspectTransport(_: object, context: InspectToolContext): Promise<ToolResultEnvelope> {
  const begin = beginInspectTool(context, "inspect.transport");
  return inspectAfterRead(begin, context, {
    read: () => context.port.getTransportSnapshot(),
    observed: ({ workingGeneration }) => workingGeneration,
    // The generation and the warnings are taken out first, so that the rest can be spread into the
    // answer unchanged.
    answer({ workingGeneration: projectRevision, warnings: found = [], ...transport }) {
      const warnings = sortToolWarnings(found);
      // Warnings stand both in the data and beside it; when there are none, the data lacks the
      // key.
      const data = { projectRevision, ...transport, ...(warnings.length > 0 && { warnings }) };
      return successToolResult(data, begin.envelopeBase, { warnings });
    },
    tag: "inspect_transport",
    failure: "Transport inspection failed",
  });
}
