import { editAutomationInputSchema } from "../automation/automationEdits.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

export const editAutomationTool = defineTool({
  name: "edit_automation",
  order: 210,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit automation", progress: "Editing automation", summary: "lanes" },
  inputSchema: editAutomationInputSchema,
  description: `Create, delete and enable automation lanes and edit their points. Call ${TOOL.inspect_automation} first: the stable ids of lanes and tracks are required.
A lane gets its target in create_lane and keeps it. There is one lane per target per track.
Points of a track's volume are in dB, with 0 as unity. Filter sweeps use cutoffHz.
Example: an 8-bar filter sweep is one replace_points from a low frequency in Hz at bar 1 to a high frequency at bar 9.
A static mix level is no lane: set volumeDb with ${TOOL.edit_tracks}.`,
});
