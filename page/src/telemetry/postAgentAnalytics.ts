import { getAgentApiService } from "../api/agentApiServiceHolder.ts";
import type { AnalyticsEvent } from "../api/requestBodies.ts";
import { errorMessageOf } from "../log/logText.ts";
import { pageLogger } from "../log/pageLogger.ts";

/** Sends one event at once. One that can't be sent is lost. */
export async function postAgentAnalytics(event: AnalyticsEvent): Promise<void> {
  try {
    await getAgentApiService().postAnalyticsEvent(event);
  } catch (error) {
    const message = errorMessageOf(error, "Unknown error");
    pageLogger.warn("[Analytics] Failed to post agent analytics", message, event.eventType);
  }
}
