import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const inspectClipToolEntry = defineUnbuiltTool("inspect_clip", inspectToolResults);
