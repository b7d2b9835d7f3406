import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const editUserPresetTool = defineTool({
  name: "edit_user_preset",
  order: 190,
  strategy: "queued",
  writes: "library",
  card: { kind: "custom", label: "Edit user preset", progress: "Editing user presets" },
  inputSchema: z.never(),
  description: "",
});
