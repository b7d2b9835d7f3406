import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectEffectChainTool = defineTool({
  name: "inspect_effect_chain",
  order: 40,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect effect chain", progress: "Inspecting effect chain" },
  inputSchema: z.never(),
  description: "",
});
