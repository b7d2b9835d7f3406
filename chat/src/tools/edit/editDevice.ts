import { fullReceiptToolResults } from "../results/resultFamilies.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const editDeviceToolEntry = defineUnbuiltTool("edit_device", fullReceiptToolResults);
