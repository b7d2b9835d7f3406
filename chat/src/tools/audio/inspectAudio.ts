import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const inspectAudioToolEntry = defineUnbuiltTool("inspect_audio", inspectToolResults);
