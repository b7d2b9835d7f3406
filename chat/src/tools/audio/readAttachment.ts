import { inspectToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const readAttachmentToolEntry = defineUnbuiltTool("read_attachment", inspectToolResults);
