import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const editAutomationTool = defineTool({
  name: "edit_automation",
  order: 210,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit automation", progress: "Editing automation", summary: "lanes" },
  inputSchema: z.never(),
  description: "",
});
