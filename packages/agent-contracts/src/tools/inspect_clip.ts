import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectClipTool = defineTool({
  name: "inspect_clip",
  order: 20,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect clip", progress: "Inspecting clip" },
  inputSchema: z.never(),
  description: "",
});
