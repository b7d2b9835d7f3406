import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const inspectTransportToolEntry = defineUnbuiltTool("inspect_transport", inspectToolResults);
