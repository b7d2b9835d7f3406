/*
 * Declares the read-only tool that lists imported audio assets, with its input schema.
 */
import { z } from "zod";
import { defineTool } from "../toolKit.ts";

/**
 * Both fields are optional, so an empty object is valid and asks for the whole list. A strict
 * object refuses unknown keys, including a misspelt one.
 */
export const inspectAssetsInputSchema = z.strictObject({
  assetId: z.string().optional(),
  includeReferences: z.boolean().optional(),
});

export const inspectAssetsTool = defineTool({
  name: "inspect_assets",
  order: 70,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect assets", progress: "Inspecting assets" },
  inputSchema: inspectAssetsInputSchema,
  description:
    "List the imported audio assets. assetId narrows the list to one asset; includeReferences adds digests of the clips that reference each asset. Never ask for file-system paths.",
});
