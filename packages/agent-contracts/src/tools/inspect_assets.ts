import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectAssetsTool = defineTool({
  name: "inspect_assets",
  order: 70,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect assets", progress: "Inspecting assets" },
  inputSchema: z.never(),
  description: "",
});
