import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const setTransportTool = defineTool({
  name: "set_transport",
  order: 150,
  strategy: "unqueued",
  writes: "ephemeral",
  card: { kind: "custom", label: "Set transport", progress: "Setting transport", activityLabel: true },
  inputSchema: z.never(),
  description: "",
});
