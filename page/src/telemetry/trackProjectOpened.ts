/*
 * Queues `project_opened` on the shared tracker and turns anything thrown on the way into a logged
 * warning, so the caller carries on.
 */
import { errorMessageOf } from "../log/logText.ts";
import { pageLogger } from "../log/pageLogger.ts";
import { telemetryTracker } from "./telemetryTracker.ts";

/** Counts that another project was opened. */
export function trackProjectOpened(projectId: string): void {
  try {
    telemetryTracker.track("project_opened", projectId);
  } catch (error) {
    const reason = errorMessageOf(error, "Unknown error");
    pageLogger.warn("[ProjectOpened] Failed to queue project_opened event", { projectId, error: reason });
  }
}
