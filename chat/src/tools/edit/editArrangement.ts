import { type EditArrangementOperation, editArrangementInputSchema } from "@corvane/agent-contracts";
import { analyzeSelectedSourcePeak, audioAnalysisServicesPort } from "@corvane/playback/plans";
import { defineClientTool, type ToolRunContext } from "../clientTool.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { arrangementResultExtras } from "./arrangement/arrangementResult.ts";
import type { MeasurePeak } from "./arrangement/audioEdits.ts";
import { arrangementEditToOperations } from "./arrangement/clipEdits.ts";
import { orderMoves, withMovesTogether } from "./arrangement/moveTogether.ts";
import { buildEditBatch } from "./editBatch.ts";
import { type EditOptions, runProjectEdit } from "./runProjectEdit.ts";

export const editArrangementToolEntry = defineClientTool({
  tool: "edit_arrangement",
  run: (input, context) =>
    runEditArrangement(input ?? {}, context.port, { ...context, measurePeak: createPeakNormalizeAnalyzer(context) }),
  results: compactReceiptToolResults,
});

interface EditArrangementOptions extends EditOptions {
  readonly measurePeak?: MeasurePeak;
}

export async function runEditArrangement(input: unknown, port: ProjectToolPort, options: EditArrangementOptions) {
  const { operations: edits } = editArrangementInputSchema.parse(input);
  return runProjectEdit(
    port,
    options,
    (before) =>
      buildEditBatch(before, withMovesTogether(edits), async (together, state) => {
        const toOperations = (edit: EditArrangementOperation) =>
          arrangementEditToOperations(edit, state, { ...options, before });
        return orderMoves((await Promise.all(together.map(toOperations))).flat(), state);
      }),
    (receipt, after, before) => arrangementResultExtras(edits, receipt, after, before),
  );
}

const createPeakNormalizeAnalyzer =
  ({ port, isCurrent }: Pick<ToolRunContext, "port" | "isCurrent">): MeasurePeak =>
  (clip) =>
    analyzeSelectedSourcePeak(port.getSnapshot(), clip, audioAnalysisServicesPort.read().audioAnalysisPort, isCurrent);
