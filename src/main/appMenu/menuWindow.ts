/*
 * Picks the window for a menu command, the focused one if it still exists and otherwise the main
 * one, and sends the command to that window's page.
 */
import { appMenuEvents, type MenuCommand, sendEdgeEvent } from "@corvane/agent";
import type { Desktop, DesktopWindow } from "@corvane/desktop";

/** The window that a menu's commands are meant for. */
export function targetMenuWindow(
  { focusedWindow }: Pick<Desktop, "focusedWindow">,
  mainWindow: DesktopWindow | null,
): DesktopWindow | undefined {
  return [focusedWindow(), mainWindow].find((window) => window !== null && !window.isDestroyed()) ?? undefined;
}

export function sendMenuCommand(window: DesktopWindow | undefined, command: MenuCommand): void {
  // A failed send is logged with the command's id and goes no further, so a click on the menu
  // doesn't throw.
  try {
    if (window) sendEdgeEvent(window.page, appMenuEvents.command, command);
  } catch (error) {
    console.error("[ravo-desktop] Failed to send application menu command:", command.id, error);
  }
}
