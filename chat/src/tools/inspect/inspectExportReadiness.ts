import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const inspectExportReadinessToolEntry = defineUnbuiltTool("inspect_export_readiness", inspectToolResults);
