/*
 * Lets an agent ask whether the project can be exported, without writing anything or opening the
 * export interface; the schema below feeds the tool entry.
 */
import { z } from "zod";
import { defineTool } from "../toolKit.ts";

/**
 * An empty object is valid. formatHint takes any string here, and the formats are listed in the
 * description.
 */
export const inspectExportReadinessInputSchema = z.strictObject({
  rangeStartBeat: z.number().optional(),
  rangeEndBeat: z.number().optional(),
  formatHint: z.string().optional(),
});

export const inspectExportReadinessTool = defineTool({
  name: "inspect_export_readiness",
  order: 80,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect export readiness", progress: "Inspecting export readiness" },
  inputSchema: inspectExportReadinessInputSchema,
  description:
    "Read whether the project is ready to export, and nothing else; rangeStartBeat, rangeEndBeat and formatHint (wav, flac, mp3, midi or project_bundle) are optional. Returns data.ready, blockers, missingAssetIds and the engine's flags. This does not open the export interface.",
});
