import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const inspectEffectChainToolEntry = defineUnbuiltTool("inspect_effect_chain", inspectToolResults);
