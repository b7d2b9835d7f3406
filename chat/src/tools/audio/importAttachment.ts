import { compactReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const importAttachmentToolEntry = defineUnbuiltTool("import_attachment", compactReceiptToolResults);
