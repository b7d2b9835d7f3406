export * from "./bundleAssets.ts";
export * from "./diagnosticBundle.ts";
export * from "./projectBundle.ts";
export * from "./runtimeInfo.ts";
