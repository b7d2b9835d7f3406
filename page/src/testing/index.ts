export * from "./buildTestPages.ts";
