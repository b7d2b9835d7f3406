export * from "./openStudioPage.ts";
export * from "./projects.ts";
