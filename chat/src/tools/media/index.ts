export * from "./requests/mediaRequestRegistry.ts";
