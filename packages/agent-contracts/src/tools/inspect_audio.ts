import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectAudioTool = defineTool({
  name: "inspect_audio",
  order: 90,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect audio", progress: "Inspecting audio" },
  provider: { repairStringifiedFields: ["target"] },
  inputSchema: z.never(),
  description: "",
});
