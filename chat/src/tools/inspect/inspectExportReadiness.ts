import { EXPORT_AUDIO_FORMATS } from "@corvane/agent";
import { inspectExportReadinessInputSchema } from "@corvane/agent-contracts";
import { collator } from "@corvane/project-ops";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { sortToolWarnings, successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { inspectAfterRead } from "./inspectAfterRead.ts";
import { adaptInspectToolRun, beginInspectTool, type InspectToolContext } from "./inspectCall.ts";

export const inspectExportReadinessToolEntry = defineClientTool({
  tool: "inspect_export_readiness",
  run: adaptInspectToolRun(inspectExportReadinessInputSchema, runInspectExportReadiness),
  results: inspectToolResults,
});

export async function runInspectExportReadiness(
  { rangeStartBeat, rangeEndBeat, formatHint }: z.infer<typeof inspectExportReadinessInputSchema>,
  context: InspectToolContext,
): Promise<ToolResultEnvelope> {
  const begin = beginInspectTool(context, "inspect.exportReadiness");
  // The readiness knows all audio files by the name of the first.
  const isAudio = EXPORT_AUDIO_FORMATS.some((format) => format === formatHint?.trim().toLowerCase());
  const query = { rangeStartBeat, rangeEndBeat, formatHint: isAudio ? "wav" : formatHint };
  return inspectAfterRead(begin, context, {
    read: () => context.port.getExportReadiness(query),
    observed: ({ workingGeneration }) => workingGeneration,
    answer({ projectId, workingGeneration: projectRevision, kind, missingAssetIds, blockers, ...readiness }) {
      const data = {
        projectRevision,
        ...readiness,
        missingAssetIds: missingAssetIds.toSorted(collator.compare),
        blockers: sortToolWarnings(blockers),
      };
      return successToolResult(data, begin.envelopeBase);
    },
    tag: "inspect_export_readiness",
    failure: "Export readiness inspection failed",
  });
}
