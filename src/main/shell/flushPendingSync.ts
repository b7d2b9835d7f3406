import type { Studio } from "./studio.ts";

export const FLUSH_PENDING_SYNC_TIMEOUT_MS = 5000;

/** Lets the page hand over what it still holds. Never fails, and ends at once when there is no page to wait for. */
export function requestRendererFlushPendingSync({ desktop, mainWindow, isPageRunning }: Studio): Promise<void> {
  const window = mainWindow ?? desktop.focusedWindow();
  if (!window || window.isDestroyed() || !isPageRunning) return Promise.resolve();
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      desktop.requests.offMessage("app/flush-pending-sync-done", finish);
      resolve();
    };
    const timer = setTimeout(finish, FLUSH_PENDING_SYNC_TIMEOUT_MS);
    desktop.requests.onMessage("app/flush-pending-sync-done", finish);
    window.page.send("app/flush-pending-sync");
  });
}
