import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const editProjectTool = defineTool({
  name: "edit_project",
  order: 110,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit project", progress: "Editing project" },
  inputSchema: z.never(),
  description: "",
});
