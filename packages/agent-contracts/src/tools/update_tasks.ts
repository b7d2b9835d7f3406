import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const updateTasksTool = defineTool({
  name: "update_tasks",
  order: 220,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "hidden" },
  inputSchema: z.never(),
  description: "",
});
