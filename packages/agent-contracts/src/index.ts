export * from "./toolDefinitions.ts";
export * from "./toolKit.ts";
export * from "./toolNames.ts";
