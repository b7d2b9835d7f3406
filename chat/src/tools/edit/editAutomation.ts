import { fullReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const editAutomationToolEntry = defineUnbuiltTool("edit_automation", fullReceiptToolResults);
