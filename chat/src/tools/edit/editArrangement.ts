import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const editArrangementToolEntry = defineUnbuiltTool("edit_arrangement", compactReceiptToolResults);
