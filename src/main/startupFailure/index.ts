export * from "./failureMessages.ts";
export * from "./failureTags.ts";
export * from "./handleStartupFailure.ts";
export * from "./onStartupFailure.ts";
export * from "./pathShape.ts";
