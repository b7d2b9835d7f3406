import { lifecycleEvents, pageMessages, sendPlainEvent } from "@corvane/agent";
import type { Studio } from "./studio.ts";

export const FLUSH_PENDING_SYNC_TIMEOUT_MS = 5000;

/**
 * Lets the page hand over what it still holds, for as long as it goes on storing edits. Never fails, and ends at once when
 * there is no page to wait for.
 */
export function requestRendererFlushPendingSync({ desktop, mainWindow, isPageRunning }: Studio): Promise<void> {
  const window = mainWindow ?? desktop.focusedWindow();
  if (!window || window.isDestroyed() || !isPageRunning) return Promise.resolve();
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      window.page.off("gone", finish);
      desktop.requests.offMessage(pageMessages.pendingSyncFlushed.name, finish);
      desktop.requests.offMessage(pageMessages.editStored.name, waitOn);
      resolve();
    };
    const waitOn = () => void timer.refresh();
    const timer = setTimeout(finish, FLUSH_PENDING_SYNC_TIMEOUT_MS);
    desktop.requests.onMessage(pageMessages.editStored.name, waitOn);
    desktop.requests.onMessage(pageMessages.pendingSyncFlushed.name, finish);
    window.page.once("gone", finish);
    sendPlainEvent(window.page, lifecycleEvents.flushPendingSync);
  });
}
