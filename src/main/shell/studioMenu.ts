/*
 * Installs the application menu and supplies what its items do. Commands and the news go to a
 * page, while update checks and web addresses are handled in the main process. The target window
 * is looked up at each use, so the items also work on one that was opened after the menu was
 * installed.
 */
import { sendPlainEvent, whatsNewEvents } from "@corvane/agent";
import { installApplicationMenu, sendMenuCommand, targetMenuWindow } from "../appMenu/index.ts";
import { requestManualDesktopUpdateCheck } from "../updates/index.ts";
import { openAllowedExternalUrl } from "./outsideLinks.ts";
import type { Studio } from "./studio.ts";

/** The menu's own items act on the window that the user is in; most of them are commands of its page. */
export function installStudioMenu(studio: Studio): void {
  const { desktop, getMainWindow } = studio;
  const targetWindow = () => targetMenuWindow(desktop, getMainWindow());
  const handlers = {
    sendCommand: (command: Parameters<typeof sendMenuCommand>[1]) => sendMenuCommand(targetWindow(), command),
    checkForUpdates: () => void requestManualDesktopUpdateCheck({ notify: true }),
    showWhatsNew() {
      const window = targetWindow();
      // With no window to target, the item does nothing.
      if (window) sendPlainEvent(window.page, whatsNewEvents.open);
    },
    openUrl: (url: string) => void openAllowedExternalUrl(url, desktop.system.openUrl),
  };
  installApplicationMenu(desktop, handlers, { packaged: desktop.app.isPackaged, siteUrl: () => studio.siteUrl });
}
