import { desktopBridge, whenChangesAreStored } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import { flushAllProjectSync } from "@corvane/page/project/sync";
import type { PlatformAdapter } from "@corvane/page/session";
import { publishNotification } from "./notices/notificationStore.ts";
import { isProjectClientStarted } from "./projectClient.ts";
import { storeUnfinishedWork } from "./storeUnfinishedWork.ts";

const CONSOLE_METHODS = { info: "info", warn: "warn", error: "error" } as const;

/** The desktop, as the page asks it for services. There is one, for as long as the page lives. */
export const desktopAgentAdapter: PlatformAdapter = {
  getAuthToken: async () => desktopBridge()?.getAuthToken(),
  async setAuthToken(token) {
    await desktopBridge()?.setAuthToken(token);
  },
  getInstallationId: once(async () => desktopBridge()?.getInstallationId()),
  getClientVersion: once(async () => (await desktopBridge()?.getAppVersion())?.trim() || undefined),
  notify(level, message, action, until) {
    console[CONSOLE_METHODS[level]](`[ravo-desktop:${level}]`, message);
    publishNotification(level, message, action, until);
  },
  async flushPendingSync() {
    // Before that, nothing can be waiting.
    if (!isProjectClientStarted()) return;
    // What is unfinished is stored after all edits before it. The studio hears of those only while somebody waits for them.
    await Promise.all([storeUnfinishedWork(), whenChangesAreStored()]);
    await whenChangesAreStored();
    await flushAllProjectSync();
    // What was edited while the first one ran.
    await flushAllProjectSync().catch((error) => pageLogger.debug("[ravo-desktop] The second flush failed:", error));
  },
  onFlushPendingSync: (handler) => desktopBridge()?.onFlushPendingSync(handler) ?? (() => {}),
  openExternal(address) {
    try {
      window.open(address, "_blank", "noopener,noreferrer");
    } catch (error) {
      desktopAgentAdapter.notify("warn", `Failed to open external URL: ${error}`);
    }
  },
};

/** Whoever asks later gets the first answer; a failure is none. */
function once(ask: () => Promise<string | undefined>): () => Promise<string | undefined> {
  let answer: Promise<string | undefined> | undefined;
  return () => {
    answer ??= ask().catch(() => undefined);
    return answer;
  };
}
