import { z } from "zod";
import { defineTool } from "../toolKit.ts";

export const editTracksTool = defineTool({
  name: "edit_tracks",
  order: 120,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit tracks", progress: "Editing tracks" },
  inputSchema: z.never(),
  description: "",
});
