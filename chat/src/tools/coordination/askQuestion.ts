import { askQuestionInputSchema } from "@corvane/agent-contracts";
import { defineClientTool } from "../clientTool.ts";
import { deepFreeze } from "../results/mutationResult.ts";
import { plainToolResults } from "../results/resultFamilies.ts";

export const askQuestionToolEntry = defineClientTool({
  tool: "ask_question",
  run: (input) => deepFreeze(askQuestionInputSchema.parse(input)),
  results: plainToolResults,
  awaits: "answers",
});
