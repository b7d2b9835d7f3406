import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const transformMidiTool = defineTool({
  name: "transform_midi",
  order: 140,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Transform MIDI", progress: "Transforming MIDI", summary: "musical" },
  inputSchema: z.never(),
  description: "",
});
