/*
 * Registers edit_ravoscript: the input, or an empty object in its place, has to pass the schema
 * before the shared MIDI mutation runner receives it.
 */
import { editRavoScriptInputSchema } from "@corvane/agent-contracts";
import { defineClientTool } from "../clientTool.ts";
import { runMidiMutationTool } from "../midi/runMidiMutationTool.ts";
import { compactReceiptToolResults } from "../results/resultFamilies.ts";

export const editRavoscriptToolEntry = defineClientTool({
  tool: "edit_ravoscript",
  run: async (input, context) =>
    runMidiMutationTool("edit_ravoscript", editRavoScriptInputSchema.parse(input ?? {}), context.port, context),
  results: compactReceiptToolResults,
});
