import { pageLogger } from "@corvane/page/log";
import { flushAllProjectSync, hurryRealtimeClient, syncStore } from "@corvane/page/project/sync";
import { type IdleState, resumeSyncAfterIdle } from "./resumeSyncAfterIdle.ts";
import { untilItWorks } from "./untilItWorks.ts";

/** Outlasts the opening of one project: the page may be hidden in one, and shown again in the next. */
const idle: IdleState = { since: null, resuming: null };

/** Sends what waits before the page may be gone, and catches up when somebody is back at it, or the network is. */
export function followPageLife(
  boot: () => Promise<void>,
  signal: AbortSignal,
  isHopeless?: (error: unknown) => boolean,
): void {
  const { setProjectSyncStatus } = syncStore.getState();
  let goneOffline = new AbortController();
  const listen = (target: EventTarget, event: string, handle: () => void) =>
    target.addEventListener(event, handle, { signal });
  const resume = () =>
    resumeSyncAfterIdle(idle, boot, (error) =>
      pageLogger.warn("[ProjectResourceManager] Failed to resume sync after idle:", error),
    );

  listen(document, "visibilitychange", () => {
    if (!document.hidden) return resume();
    idle.since = Date.now();
    flushPendingSync();
  });
  listen(window, "focus", () => {
    hurryRealtimeClient();
    resume();
  });
  listen(window, "pagehide", flushPendingSync);
  listen(window, "online", () => {
    const { projectConflictContext: conflict } = syncStore.getState();
    // Until it is solved nothing is sent, and nobody tells of it anew.
    if (conflict) setProjectSyncStatus("conflict", conflict.conflictedClientOpIds.length);
    else setProjectSyncStatus("syncing", 0);
    // The network is there before it can be used.
    untilItWorks(boot, AbortSignal.any([signal, goneOffline.signal]), isHopeless).catch((error) =>
      pageLogger.warn("[ProjectResourceManager] The project can't be synchronised:", error),
    );
    resume();
  });
  listen(window, "offline", () => {
    goneOffline.abort();
    goneOffline = new AbortController();
    idle.since = Date.now();
    setProjectSyncStatus("offline", 0);
  });
}

export function flushPendingSync(): void {
  flushAllProjectSync().catch((error) =>
    pageLogger.warn("[ProjectResourceManager] Failed to flush pending sync:", error),
  );
}
