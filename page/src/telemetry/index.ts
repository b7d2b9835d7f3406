export { postAgentAnalytics } from "./postAgentAnalytics.ts";
export { telemetryTracker } from "./telemetryTracker.ts";
export { telemetryStorePort } from "./usageClock.ts";
