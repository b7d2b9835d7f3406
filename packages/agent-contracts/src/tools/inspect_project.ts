/*
 * Offers an agent the project-level read that the text tells it to make before an edit of the
 * project.
 */
import { z } from "zod";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * Plain {} is valid input; includeCapabilities has to be a boolean when sent, so the string "true"
 * fails.
 */
export const inspectProjectInputSchema = z.strictObject({ includeCapabilities: z.boolean().optional() });

export const inspectProjectTool = defineTool({
  name: "inspect_project",
  order: 0,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect project", progress: "Inspecting project" },
  inputSchema: inspectProjectInputSchema,
  description: `Read the project's settings, description, tags, loop, grid, master, focus and revision. settings.feltBeatsPerBar is present whenever a time signature is set. includeCapabilities adds a summary of what the studio can do. Call this for project-level context before ${TOOL.edit_project}.`,
});
