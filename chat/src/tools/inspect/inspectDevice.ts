import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const inspectDeviceToolEntry = defineUnbuiltTool("inspect_device", inspectToolResults);
