import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const requestMediaActionTool = defineTool({
  name: "request_media_action",
  order: 160,
  strategy: "user-mediated",
  writes: "project",
  card: { kind: "custom", label: "Media request", progress: "Requesting media", layout: "singleton" },
  inputSchema: z.never(),
  description: "",
});
