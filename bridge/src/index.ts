export { createDesktopBridge, type DesktopBridge, type StudioAddresses } from "./createDesktopBridge.ts";
