import type { DesktopBridge } from "@corvane/bridge";

declare global {
  var corvaneDesktop: DesktopBridge | undefined;
}

/** The road to the main process; null in a page that the studio didn't open. */
export const desktopBridge = (): DesktopBridge | null => globalThis.corvaneDesktop ?? null;
