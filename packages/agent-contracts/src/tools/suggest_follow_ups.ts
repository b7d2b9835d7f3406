import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const suggestFollowUpsTool = defineTool({
  name: "suggest_follow_ups",
  order: 240,
  strategy: "unqueued",
  writes: "none",
  endsTurn: true,
  card: { kind: "custom", label: "Suggest follow-ups", progress: "Suggesting follow-ups", layout: "singleton" },
  inputSchema: z.never(),
  description: "",
});
