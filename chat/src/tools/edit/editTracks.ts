import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const editTracksToolEntry = defineUnbuiltTool("edit_tracks", compactReceiptToolResults);
