export * from "./historyMeter.ts";
export * from "./mergeHistorySteps.ts";
export * from "./planHistoryRestore.ts";
export * from "./planInverse.ts";
export * from "./restoreRequest.ts";
export * from "./threeWay.ts";
