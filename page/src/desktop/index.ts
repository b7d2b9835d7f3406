export { isServiceHere, pageBuildSettings } from "./buildSettings.ts";
export { desktopBridge } from "./desktopBridge.ts";
export { holdWindow, isWindowHeld, whenChangesAreStored } from "./windowHold.ts";
