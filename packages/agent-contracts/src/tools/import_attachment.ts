import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const importAttachmentTool = defineTool({
  name: "import_attachment",
  order: 165,
  strategy: "prepare-then-queue",
  writes: "project",
  card: { kind: "mutation", label: "Import attachment", progress: "Importing attachment", summary: "musical" },
  provider: { repairStringifiedFields: ["parts"] },
  inputSchema: z.never(),
  available: (features) => features.chatAttachments,
  description: "",
});
