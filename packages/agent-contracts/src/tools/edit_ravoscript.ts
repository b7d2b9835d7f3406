import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const editRavoscriptTool = defineTool({
  name: "edit_ravoscript",
  order: 130,
  strategy: "queued",
  writes: "project",
  card: {
    kind: "mutation",
    label: "Edit RavoScript",
    progress: "Editing RavoScript",
    summary: "musical",
    notePreview: true,
  },
  inputSchema: z.never(),
  description: "",
});
