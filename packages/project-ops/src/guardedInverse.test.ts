import * as fc from "fast-check";
import { expect, it } from "vitest";
import type { ProjectMutationResult } from "./engine.ts";
import { applyProjectOperations } from "./engine.ts";
import { type AffectedEntityIds, buildGuardedProjectInverse } from "./guardedInverse.ts";
import { applyWish, batchWishes, projects } from "./testing/generatedProjects.ts";
import { projectContent } from "./testing/projectContent.ts";

const affectedBy = (result: ProjectMutationResult): AffectedEntityIds => ({
  trackIds: result.affectedTrackIds,
  deletedTrackIds: result.deletedTrackIds,
  clipIds: result.affectedClipIds,
  deletedClipIds: result.deletedClipIds,
  automationLaneIds: result.affectedAutomationLaneIds,
  deletedAutomationLaneIds: result.deletedAutomationLaneIds,
  projectUpdated: result.projectUpdated,
});

const stats: Record<string, number> = {};
it("takes any batch back", async () => {
  await fc.assert(
    fc.property(projects(), batchWishes(), (before, wish) => {
      const result = applyWish(before, wish);
      if (!result) return;
      const inverse = buildGuardedProjectInverse(before, result.snapshot, affectedBy(result));
      const key = inverse.supported ? "ok" : inverse.reason!.replace(/[0-9a-f]{8}-\S+/, "ID");
      stats[key] = (stats[key] ?? 0) + 1;
      if (!inverse.supported || inverse.inverseOps.length === 0) return;
      const { snapshot } = applyProjectOperations(result.snapshot, inverse.inverseOps);
      expect(projectContent(snapshot)).toEqual(projectContent(before));
    }),
    { numRuns: Number(process.env.RUNS ?? 300) },
  );
  if (process.env.RUNS) console.log(stats);
});
