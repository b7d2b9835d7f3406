export * from "./serviceSettings.ts";
export * from "./startService.ts";
