/*
 * Counts the chat commands that still wait, for all projects at once, and turns the count of one
 * project into a notice with a retry. The map is filled by an asynchronous read, and the notice is
 * worked out from it at each render, so another project id takes effect at once. Retrying sends,
 * reloads and then counts again, in that order, so the notice shows what is left.
 */
import { chatStore, countPendingCommandsByProject, listPendingChatCommands } from "@corvane/chat/state";
import { pageLogger, serviceMessageOf } from "@corvane/page/log";
import { chatSyncPendingNotice, type PendingNotice, projectStore } from "@corvane/page/project/catalog";
import { usePlatformAdapter } from "@corvane/page/ui";
import { useCallback, useEffect, useState } from "react";

interface PendingChatSync {
  /** Null when nothing of the project's chats waits. */
  readonly notice: PendingNotice | null;
  readonly isRetrying: boolean;
  readonly retry: () => Promise<void>;
}

/** What of a project's chats still waits for the hosted service. */
export function usePendingChatSync(projectId: string, lifecycle: string | undefined): PendingChatSync {
  const { notify } = usePlatformAdapter();
  const [counts, setCounts] = useState<ReadonlyMap<string, number>>(new Map());
  const [isRetrying, setRetrying] = useState(false);
  const projectCount = projectStore(({ projects }) => projects.length);

  const read = useCallback(async () => {
    try {
      setCounts(countPendingCommandsByProject(await listPendingChatCommands()));
    } catch (error) {
      // A failed read keeps the earlier counts, so the notice doesn't vanish because of it.
      pageLogger.warn("[AgentStatusBar] Failed to load pending chat sync state", error);
    }
  }, []);
  // The read uses none of the last three values; they are listed so that a change of any of them
  // counts anew.
  useEffect(() => void read(), [read, projectId, lifecycle, projectCount]);

  async function retry() {
    if (isRetrying) return;
    setRetrying(true);
    try {
      const { retryPendingChatCommands, loadChatsForProject } = chatStore.getState();
      await retryPendingChatCommands(projectId);
      // The waiting commands have just been retried, so this reload is told not to send them a
      // second time.
      await loadChatsForProject(projectId, { force: true, retryPendingCommands: false });
      await read();
    } catch (error) {
      pageLogger.warn("[AgentStatusBar] Failed to retry pending chat sync:", error);
      notify("warn", serviceMessageOf(error, "Failed to retry chat sync"));
    } finally {
      setRetrying(false);
    }
  }
  return { notice: chatSyncPendingNotice(counts.get(projectId) ?? 0), isRetrying, retry };
}
