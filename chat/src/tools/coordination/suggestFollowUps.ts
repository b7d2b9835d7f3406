import { defineClientTool } from "../clientTool.ts";
import { plainToolResults } from "../results/resultFamilies.ts";

/** The chat shows the suggestions from the call itself. */
export const suggestFollowUpsToolEntry = defineClientTool({
  tool: "suggest_follow_ups",
  run: () => ({ status: "success" }),
  results: plainToolResults,
});
