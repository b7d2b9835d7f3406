export * from "./buildSettings.ts";
export * from "./desktopBridge.ts";
