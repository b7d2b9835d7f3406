import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const editEffectChainTool = defineTool({
  name: "edit_effect_chain",
  order: 200,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit effect chain", progress: "Editing effect chain" },
  provider: { flattenOperationsItems: true },
  inputSchema: z.never(),
  description: "",
});
