export * from "./buildTestPages.ts";
export * from "./measureFrames.ts";
