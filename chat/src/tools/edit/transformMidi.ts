import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const transformMidiToolEntry = defineUnbuiltTool("transform_midi", compactReceiptToolResults);
