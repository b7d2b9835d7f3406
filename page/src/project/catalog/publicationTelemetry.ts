/*
 * Turns publication results into telemetry events for starts, endings, blocks and cancellations.
 * The exported functions pick the attributes and hand them to track, which logs a throwing tracker
 * instead of letting it disturb the publication.
 */
import { errorMessageOf } from "../../log/logText.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { telemetryTracker } from "../../telemetry/telemetryTracker.ts";
import { primaryPublicationIssueCode, publicationIssueCodeOfText } from "../sync/publication/publicationIssueTexts.ts";
import type { PublicationCancelResult, PublicationResult } from "../sync/publication/publicationResult.ts";

export function trackPublicationStarted(
  { projectId, attemptId }: PublicationResult,
  previousLifecycle: string | null,
): void {
  // Judged by the lifecycle before the attempt: "publish_blocked" or "publishing" makes it a
  // retry, while "local_only" or null doesn't.
  const isRetry = previousLifecycle === "publish_blocked" || previousLifecycle === "publishing";
  track("publish_started", projectId, { attemptId, isRetry, previousLifecycle });
}

/** Only of a publication that has ended or can't go on. */
export function trackPublicationOutcome(result: PublicationResult): void {
  const { projectId, attemptId, outcome } = result;
  // Switches on result.outcome rather than the constant above, because only this narrows result to
  // the variants that have attempt or assetIssues. Other outcomes send nothing.
  switch (result.outcome) {
    case "finalized":
    case "recovered_finalized":
      track("publish_finalized", projectId, {
        attemptId,
        outcome,
        durationMs: durationSince(result.attempt.createdAt),
      });
      break;
    case "blocked":
    case "server_blocked": {
      // Only "blocked" carries asset issues; "server_blocked" is counted with 0 and gets its code
      // from the error text.
      const assetIssues = result.outcome === "blocked" ? result.assetIssues : [];
      const code = primaryPublicationIssueCode(assetIssues) ?? publicationIssueCodeOfText(result.blockingError);
      const block = { blockerCode: code ?? "unknown", assetIssueCount: assetIssues.length };
      track("publish_blocked", projectId, { attemptId, outcome, ...block });
    }
  }
}

export function trackPublicationCancelled(
  { projectId, attemptId = undefined, outcome }: PublicationCancelResult,
  previousLifecycle: string | null,
): void {
  track("publish_cancelled", projectId, {
    attemptId: attemptId ?? null,
    cancelOutcome: outcome,
    previousLifecycle,
  });
}

/** Null when the clock was set back meanwhile. */
function durationSince(createdAt: number): number | null {
  // Created at 1000 and read at 4000 gives 3000; read at 500 it would be -500, so null is sent.
  const duration = Date.now() - createdAt;
  return duration >= 0 ? duration : null;
}

function track(eventType: string, projectId: string, attributes: object): void {
  try {
    telemetryTracker.track(eventType, projectId, attributes);
  } catch (error) {
    pageLogger.warn(`[PublicationTelemetry] Failed to queue ${eventType} event`, {
      projectId,
      error: errorMessageOf(error, "Unknown error"),
    });
  }
}
