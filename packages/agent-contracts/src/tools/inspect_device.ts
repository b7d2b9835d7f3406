import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectDeviceTool = defineTool({
  name: "inspect_device",
  order: 30,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect device", progress: "Inspecting device" },
  inputSchema: z.never(),
  description: "",
});
