import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectExportReadinessTool = defineTool({
  name: "inspect_export_readiness",
  order: 80,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect export readiness", progress: "Inspecting export readiness" },
  inputSchema: z.never(),
  description: "",
});
