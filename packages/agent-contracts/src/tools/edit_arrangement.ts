import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const editArrangementTool = defineTool({
  name: "edit_arrangement",
  order: 100,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit arrangement", progress: "Editing arrangement" },
  inputSchema: z.never(),
  description: "",
});
