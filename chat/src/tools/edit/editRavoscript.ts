import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const editRavoscriptToolEntry = defineUnbuiltTool("edit_ravoscript", compactReceiptToolResults);
