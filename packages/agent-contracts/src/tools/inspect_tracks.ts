import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const inspectTracksTool = defineTool({
  name: "inspect_tracks",
  order: 10,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect tracks", progress: "Inspecting tracks" },
  inputSchema: z.never(),
  description: "",
});
