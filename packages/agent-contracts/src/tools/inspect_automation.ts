/*
 * Declares the read-only tool that returns automation lanes, and on request their points and
 * possible targets.
 */
import { z } from "zod";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * Everything is optional, so an empty object is valid. includePoints is needed before
 * replace_points, which removes the points it isn't given, and includeTargets gives the parameter
 * names for a new lane.
 */
export const inspectAutomationInputSchema = z.strictObject({
  trackId: z.string().optional(),
  laneId: z.string().optional(),
  includePoints: z.boolean().optional(),
  includeTargets: z.boolean().optional(),
});

export const inspectAutomationTool = defineTool({
  name: "inspect_automation",
  order: 50,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect automation", progress: "Inspecting automation" },
  inputSchema: inspectAutomationInputSchema,
  description: `Read automation lanes. trackId, laneId, includePoints and includeTargets are optional. Call ${TOOL.inspect_automation} before ${TOOL.edit_automation}.`,
});
