import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectAutomationTool = defineTool({
  name: "inspect_automation",
  order: 50,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect automation", progress: "Inspecting automation" },
  inputSchema: z.never(),
  description: "",
});
