import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectProjectTool = defineTool({
  name: "inspect_project",
  order: 0,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect project", progress: "Inspecting project" },
  inputSchema: z.never(),
  description: "",
});
