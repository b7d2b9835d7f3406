import { editEffectChainInputSchema } from "../effectChain/effectChainEdits.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

export const editEffectChainTool = defineTool({
  name: "edit_effect_chain",
  order: 200,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit effect chain", progress: "Editing effect chain" },
  provider: { flattenOperationsItems: true },
  inputSchema: editEffectChainInputSchema,
  description: `Add, remove, reorder, bypass and route the effects of a track, apply effect presets and set effect parameters. Call ${TOOL.inspect_effect_chain} first.
trackId and effectInstanceId are required. A track has at most one effect of each kind, so the effectInstanceId is the effect's kind, for example "filter".
reorder takes the complete order of the chain after the change, each instance once, and not a single index.
The filter's cutoffHz is in Hz. Send and wet amounts run from 0 to 1. EQ gains and the compressor's thresholdDb are in dB.
Sweeps over time belong to ${TOOL.edit_automation}.`,
});
