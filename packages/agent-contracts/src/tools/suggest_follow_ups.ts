/*
 * Lets an agent end its turn with a few clickable next prompts, which must come after the visible
 * reply since the call closes the turn.
 */
import { z } from "zod";
import { listOf } from "../attachments/listOf.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * The bounds 2 and 3 repeat the "two or three" of the description, so change them together. This
 * object isn't strict.
 */
export const suggestFollowUpsInputSchema = z.object({ suggestions: listOf(z.string(), 2, 3) });

export const suggestFollowUpsTool = defineTool({
  name: "suggest_follow_ups",
  order: 240,
  strategy: "unqueued",
  writes: "none",
  endsTurn: true,
  card: { kind: "custom", label: "Suggest follow-ups", progress: "Suggesting follow-ups", layout: "singleton" },
  inputSchema: suggestFollowUpsInputSchema,
  description: [
    `Only after your reply has been written as visible text, offer two or three clickable next prompts with ${TOOL.suggest_follow_ups} when a natural next step exists. Leave them out when the request is fully done.`,
    "suggestions are two or three short strings, ready to be sent as they are.",
    "The call ends your turn.",
  ].join("\n"),
});
