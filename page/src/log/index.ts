export * from "./logText.ts";
export * from "./pageLogger.ts";
