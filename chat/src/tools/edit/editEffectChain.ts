import { fullReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const editEffectChainToolEntry = defineUnbuiltTool("edit_effect_chain", fullReceiptToolResults);
