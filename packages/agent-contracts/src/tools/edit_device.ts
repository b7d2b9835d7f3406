import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const editDeviceTool = defineTool({
  name: "edit_device",
  order: 180,
  strategy: { mutation: "queued", "mutation-workflow": "prepare-then-queue" },
  writes: "project",
  card: { kind: "mutation", label: "Edit device", progress: "Editing device" },
  inputSchema: z.never(),
  description: "",
});
