import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const readAttachmentTool = defineTool({
  name: "read_attachment",
  order: 95,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Read attachment", progress: "Reading attachment" },
  provider: { repairStringifiedFields: ["bars"] },
  inputSchema: z.never(),
  available: (features) => features.chatAttachments,
  description: "",
});
