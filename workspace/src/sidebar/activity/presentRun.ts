import type { AgentCard } from "@corvane/chat/review";

/**
 * How the agent's latest run in a chat stands. One that hasn't ended, and that nobody works on, is about to be closed in the
 * open project, or its end couldn't be written yet. In another project the end of the studio broke it off, and that is
 * written down when that project is opened. What it had asked it asks again there: that run neither works nor was it broken
 * off.
 */
export function presentRun<Run extends NonNullable<AgentCard["latestRun"]>>(
  { projectId, latestRun }: { readonly projectId: string; readonly latestRun: Run | null },
  openProjectId: string,
  isGenerating: boolean,
): Run | null {
  if (latestRun?.lifecycle !== "running" || isGenerating) return latestRun;
  if (latestRun.isAsking || projectId === openProjectId) return null;
  return { ...latestRun, lifecycle: "interrupted", needsApproval: false };
}
