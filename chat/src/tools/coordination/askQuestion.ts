/*
 * The body asks nobody itself: it parses the input and returns it deeply frozen, as the question
 * to be opened.
 */
import { askQuestionInputSchema } from "@corvane/agent-contracts";
import { deepFreeze } from "@corvane/sound-catalog";
import { defineClientTool } from "../clientTool.ts";
import { plainToolResults } from "../results/resultFamilies.ts";

export const askQuestionToolEntry = defineClientTool({
  tool: "ask_question",
  run: (input) => deepFreeze(askQuestionInputSchema.parse(input)),
  results: plainToolResults,
  awaits: "answers",
});
