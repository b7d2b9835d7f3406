/*
 * Parses the input of transform_midi by its schema and hands it, with the port, to the runner for
 * MIDI mutations.
 */
import { transformMidiInputSchema } from "@corvane/agent-contracts";
import { defineClientTool } from "../clientTool.ts";
import { runMidiMutationTool } from "../midi/runMidiMutationTool.ts";
import { compactReceiptToolResults } from "../results/resultFamilies.ts";

export const transformMidiToolEntry = defineClientTool({
  tool: "transform_midi",
  // Without input, the schema judges an empty object.
  run: async (input, context) =>
    runMidiMutationTool("transform_midi", transformMidiInputSchema.parse(input ?? {}), context.port, context),
  results: compactReceiptToolResults,
});
