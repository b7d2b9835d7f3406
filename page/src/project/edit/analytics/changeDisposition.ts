// What becomes of what the agent has done: whether the user keeps working on it, or takes it back.

import { errorMessageOf } from "../../../log/logText.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { telemetryTracker } from "../../../telemetry/telemetryTracker.ts";

interface SeenAgentChange {
  readonly runId: string | null;
  readonly feature: string;
}

const UNKNOWN_FEATURE = "unknown";

/** By project: the agent's last change that the user has seen. */
const seenChanges = new Map<string, SeenAgentChange>();

/** Without a feature, the same run keeps the one that it had. */
export function markAgentProjectChangeSeen(projectId: string, runId?: string | null, feature?: string): void {
  const id = projectId.trim();
  if (!id) return;
  const previous = seenChanges.get(id);
  const seenRunId = runId?.trim() || previous?.runId || null;
  const known = previous?.runId === seenRunId ? previous?.feature : undefined;
  seenChanges.set(id, { runId: seenRunId, feature: feature || known || UNKNOWN_FEATURE });
}

export const hasAgentProjectChangeSeen = (projectId: string): boolean => seenChanges.has(projectId.trim());

export const getLastAgentProjectRunId = (projectId: string): string | null =>
  seenChanges.get(projectId.trim())?.runId ?? null;

export interface ChangeDisposition {
  readonly action: "undo" | "edit_after";
  readonly projectId: string;
  readonly runId?: string | null;
  readonly feature?: string;
  readonly extraMetadata?: Readonly<Record<string, unknown>>;
}

export function trackChangeDisposition({ action, projectId, runId, feature, extraMetadata }: ChangeDisposition): void {
  try {
    const seen = seenChanges.get(projectId.trim());
    const isSeenRun = seen !== undefined && (!runId || runId === seen.runId);
    telemetryTracker.track("change_disposition", projectId, {
      action,
      runId: runId || seen?.runId || null,
      feature: feature || (isSeenRun ? seen.feature : UNKNOWN_FEATURE),
      ...extraMetadata,
    });
  } catch (error) {
    const reason = errorMessageOf(error, "Unknown error");
    pageLogger.warn("[ChangeDisposition] Failed to queue change_disposition event", { action, error: reason });
  }
}
