/*
 * Passes the chat's events on to the shared telemetry tracker, with empty properties by default.
 */
import { telemetryTracker } from "@corvane/page/telemetry";

export const trackChatEvent = (
  event: string,
  projectId: string,
  properties: Readonly<Record<string, unknown>> = {},
): void => telemetryTracker.track(event, projectId, properties);
