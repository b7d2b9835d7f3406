import type { AgentCard } from "@corvane/chat/review";

/**
 * How the agent's latest run in a chat stands. One that hasn't ended, and that nobody works on, waits for an approval in the
 * open project, or is about to be closed there, or its end couldn't be written yet. In another project the end of the studio
 * broke it off, and that is written down when that project is opened. What it had asked it asks again there: that run neither
 * works nor was it broken off.
 */
export function presentRun<Run extends NonNullable<AgentCard["latestRun"]>>(
  { projectId, latestRun }: { readonly projectId: string; readonly latestRun: Run | null },
  openProjectId: string,
  isGenerating: boolean,
): Run | null {
  if (latestRun?.lifecycle !== "running" || isGenerating) return latestRun;
  if (projectId === openProjectId) return latestRun.needsApproval ? latestRun : null;
  if (latestRun.isAsking) return null;
  return { ...latestRun, lifecycle: "interrupted", needsApproval: false };
}
