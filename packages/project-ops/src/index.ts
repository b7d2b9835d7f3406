export * from "./clocks.ts";
