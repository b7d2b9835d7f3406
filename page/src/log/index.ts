export * from "./logText.ts";
export * from "./messageOf.ts";
export * from "./pageLogger.ts";
