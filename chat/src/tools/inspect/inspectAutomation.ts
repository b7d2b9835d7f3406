import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const inspectAutomationToolEntry = defineUnbuiltTool("inspect_automation", inspectToolResults);
