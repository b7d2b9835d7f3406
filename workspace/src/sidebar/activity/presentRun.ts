import type { AgentCard } from "@corvane/chat/review";

/**
 * How the agent's latest run in a chat stands. It works only in the open project: in another one, a run that hasn't ended is
 * one that the end of the studio broke off, and that is written down when that project is opened. What it had asked it asks
 * again there: that run neither works nor was it broken off.
 */
export function presentRun<Run extends NonNullable<AgentCard["latestRun"]>>(
  { projectId, latestRun }: { readonly projectId: string; readonly latestRun: Run | null },
  openProjectId: string,
): Run | null {
  if (latestRun?.lifecycle !== "running" || projectId === openProjectId) return latestRun;
  if (latestRun.isAsking) return null;
  return { ...latestRun, lifecycle: "interrupted", needsApproval: false };
}
