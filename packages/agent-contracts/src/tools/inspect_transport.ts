import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectTransportTool = defineTool({
  name: "inspect_transport",
  order: 60,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect transport", progress: "Inspecting transport" },
  inputSchema: z.never(),
  description: "",
});
