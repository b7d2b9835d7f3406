export { pageBuildSettings } from "./buildSettings.ts";
export { desktopBridge } from "./desktopBridge.ts";
