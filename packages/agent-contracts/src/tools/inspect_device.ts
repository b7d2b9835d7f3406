/*
 * Declares the read-only tool that returns a track's device and preset, along with the larger
 * details that a caller asks for.
 */
import { z } from "zod";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * trackId is the one required field. Each include flag opts in to a further section, and the
 * parameter specs and patch are what a model needs before it changes values with the device tool.
 */
export const inspectDeviceInputSchema = z.strictObject({
  trackId: z.string(),
  includePatch: z.boolean().optional(),
  includeParamSpecs: z.boolean().optional(),
  includeAutomationTargets: z.boolean().optional(),
  includeInstrumentCatalog: z.boolean().optional(),
});

export const inspectDeviceTool = defineTool({
  name: "inspect_device",
  order: 30,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect device", progress: "Inspecting device" },
  inputSchema: inspectDeviceInputSchema,
  description: [
    "Read the device and the preset on a track. trackId is required.",
    `includePatch, includeParamSpecs, includeAutomationTargets and includeInstrumentCatalog are opt-in; the instrument catalog lists the instrument names that ${TOOL.edit_device} can assign.`,
    "A drums device includes its noteMap.",
  ].join("\n"),
});
