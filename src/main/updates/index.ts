export { resolveUpdateUrl } from "./feedAddress.ts";
export { getCurrentUpdateChannel, initUpdates, requestManualDesktopUpdateCheck } from "./initUpdates.ts";
