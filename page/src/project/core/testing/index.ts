export * from "./openStudioPage.ts";
export * from "./pageState.ts";
export * from "./projects.ts";
