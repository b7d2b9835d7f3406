import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const inspectAssetsToolEntry = defineUnbuiltTool("inspect_assets", inspectToolResults);
