/*
 * Gives an agent a read of one track's effect chain: the strict schema says what it may send, and
 * the tool entry adds the settings and the text for the model.
 */
import { z } from "zod";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * Unknown keys are refused, not dropped. Both flags may be missing.
 */
export const inspectEffectChainInputSchema = z.strictObject({
  trackId: z.string(),
  includeParams: z.boolean().optional(),
  includeParamSpecs: z.boolean().optional(),
});

export const inspectEffectChainTool = defineTool({
  name: "inspect_effect_chain",
  order: 40,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect effect chain", progress: "Inspecting effect chain" },
  inputSchema: inspectEffectChainInputSchema,
  description: `Read a track's effect chain. trackId is required; includeParams and includeParamSpecs are opt-in. Call ${TOOL.inspect_effect_chain} before ${TOOL.edit_effect_chain}.`,
});
