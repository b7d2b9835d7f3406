/*
 * Turns a list of arrangement edits into one batch of operations and runs it as a project edit.
 * The batch is built from the snapshot that `runProjectEdit` hands over. If that is refused and
 * the list contains a retarget, it is built a second time with retargets grouped as well as moves.
 * The extras of the result are then worked out from the receipt and the snapshots on both sides.
 */
import { type EditArrangementOperation, editArrangementInputSchema } from "@corvane/agent-contracts";
import { analyzeSelectedSourcePeak, audioAnalysisServicesPort } from "@corvane/playback/plans";
import { defineClientTool, type ToolRunContext } from "../clientTool.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { arrangementResultExtras } from "./arrangement/arrangementResult.ts";
import type { MeasurePeak } from "./arrangement/audioEdits.ts";
import { arrangementEditToOperations } from "./arrangement/clipEdits.ts";
import { withMovesTogether } from "./arrangement/moveTogether.ts";
import { placeClips } from "./arrangement/placeClips.ts";
import { tellLaidOver } from "./arrangement/recordingsLaidOver.ts";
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
    async (before) => {
      // Edits in one step are turned into operations against the same state. An edit sees the
      // outcome of another only if that one stands in an earlier step, so the grouping decides
      // what can be refused.
      const build = (...together: EditArrangementOperation["op"][]) =>
        buildEditBatch(
          before,
          withMovesTogether(edits, together),
          (edit, state) => arrangementEditToOperations(edit, state, { ...options, before }),
          placeClips,
        );
      try {
        // Without `await`, a rejected promise would leave this `try` unhandled and the second
        // attempt would never be made.
        return await build("move");
      } catch (error) {
        const refusal = tellLaidOver(error, edits, before);
        if (!edits.some(({ op }) => op === "retarget")) throw refusal;
        // One by one, clips can't trade places between tracks. But a later edit may name a clip by its new track.
        return build("move", "retarget").catch(() => {
          // Whatever the second attempt fails on, the caller hears the refusal of the first.
          throw refusal;
        });
      }
    },
    (receipt, after, before) => arrangementResultExtras(edits, receipt, after, before),
  );
}

const createPeakNormalizeAnalyzer =
  ({ port, isCurrent }: Pick<ToolRunContext, "port" | "isCurrent">): MeasurePeak =>
  (clip) =>
    analyzeSelectedSourcePeak(port.getSnapshot(), clip, audioAnalysisServicesPort.read().audioAnalysisPort, isCurrent);
