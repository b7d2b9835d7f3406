import type { LocalProjectStore } from "./store.ts";

export const DEFAULT_LOCAL_GC_GRACE_PERIOD_MS = 24 * 60 * 60 * 1000;

/**
 * Plans the deletion of every collected file that the project no longer uses, within the caller's transaction. Answers
 * the assets that were planned now.
 */
export function scheduleLocalGcCandidates(
  _store: LocalProjectStore,
  _projectId: string,
  _now: number = Date.now(),
  _gracePeriodMs: number = DEFAULT_LOCAL_GC_GRACE_PERIOD_MS,
): string[] {
  throw new Error("not built yet");
}
