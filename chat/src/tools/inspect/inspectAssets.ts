/*
 * Tells the agent which assets are registered, either one by id or the whole catalog. The
 * project's generation is noted before the catalog is read, and inspectAfterRead compares it again
 * once the read ends, so a project that moved on meanwhile gives a revision mismatch instead of an
 * answer. The list is filtered, sorted and cut down only after that check has passed.
 */
import { inspectAssetsInputSchema } from "@corvane/agent-contracts";
import type { ProjectAssetReferences } from "@corvane/page/project/read";
import { collator } from "@corvane/project-ops";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { inspectAfterRead } from "./inspectAfterRead.ts";
import { adaptInspectToolRun, beginInspectTool, type InspectToolContext } from "./inspectCall.ts";
import { collectOmissions } from "./omissions.ts";

export const inspectAssetsToolEntry = defineClientTool({
  tool: "inspect_assets",
  run: adaptInspectToolRun(inspectAssetsInputSchema, runInspectAssets),
  results: inspectToolResults,
});

export async function runInspectAssets(
  { assetId, includeReferences = false }: z.infer<typeof inspectAssetsInputSchema>,
  context: InspectToolContext,
): Promise<ToolResultEnvelope> {
  const begin = beginInspectTool(context, "inspect.assets");
  return inspectAfterRead(begin, context, {
    read: () => context.port.listRegisteredAssets(),
    answer(registered) {
      const found = registered.filter((asset) => !assetId || asset.assetId === assetId);
      const missing = collectOmissions();
      // An unknown id is no failure: the call succeeds with `assets: []` and a warning. An empty
      // catalog asked for without an id gives the same empty list, but no warning.
      if (assetId && found.length === 0) {
        missing.omit("assets", "ENTITY_NOT_FOUND", `Registered asset not found: ${assetId}`);
      }
      const data = {
        projectRevision: begin.workingGeneration,
        assets: found
          .toSorted((a, b) => collator.compare(a.assetId, b.assetId))
          .map((asset) => assetDigest(asset, includeReferences)),
        ...missing.fields(),
      };
      return successToolResult(data, begin.envelopeBase, { warnings: missing.warnings });
    },
    tag: "inspect_assets",
    failure: "Asset catalog inspection failed",
    failureWarnings: [{ code: "ASSET_CATALOG_PARTIAL", message: "Registered asset catalog could not be read." }],
  });
}

/**
 * `projectId` is taken out in either case. `references` is put back only on request, so by default
 * the key is absent, not empty.
 */
function assetDigest({ projectId, references, ...asset }: ProjectAssetReferences, includeReferences: boolean) {
  return includeReferences ? { ...asset, references } : asset;
}
