export * from "./postAgentAnalytics.ts";
export * from "./telemetryTracker.ts";
export * from "./trackProjectOpened.ts";
export * from "./usageClock.ts";
