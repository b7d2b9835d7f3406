/*
 * Sums up a project by its tracks, clips and revision; countsOf feeds both the summary and the
 * entities, so the two agree.
 */
import { countOf, finiteNumber, type ResultData, recordOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectProjectCard: ToolCallCardEntry = {
  tool: "inspect_project",
  summarize(data) {
    const { projectTrackCount, projectClipCount } = countsOf(data);
    // The revision beside the arrangement wins over the one under sync.
    const revision = finiteNumber(data.projectRevision) ?? finiteNumber(recordOf(data.sync)?.projectRevision);
    const counts = `${countOf(projectTrackCount, "track")}, ${countOf(projectClipCount, "clip")}`;
    return revision === undefined ? counts : `${counts}, rev ${revision}`;
  },
  entities: countsOf,
};

function countsOf(data: ResultData) {
  // A missing arrangement or count becomes 0.
  const { trackCount, clipCount } = recordOf(data.arrangement) ?? {};
  return { projectTrackCount: finiteNumber(trackCount) ?? 0, projectClipCount: finiteNumber(clipCount) ?? 0 };
}
