export { pageBuildSettings } from "./buildSettings.ts";
export { desktopBridge } from "./desktopBridge.ts";
export { holdWindow, isWindowHeld } from "./windowHold.ts";
