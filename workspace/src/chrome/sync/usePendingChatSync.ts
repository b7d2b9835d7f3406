import { chatStore, listPendingChatCommands } from "@corvane/chat/state";
import { messageOf, pageLogger } from "@corvane/page/log";
import { chatSyncPendingNotice, type PendingNotice, projectStore } from "@corvane/page/project/catalog";
import { hasLocalProjectBridge } from "@corvane/page/project/core";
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
  const [counts, setCounts] = useState<Readonly<Record<string, number>>>({});
  const [isRetrying, setRetrying] = useState(false);
  const projectCount = projectStore(({ projects }) => projects.length);

  const read = useCallback(async () => {
    if (!hasLocalProjectBridge()) return setCounts({});
    try {
      const pending = (await listPendingChatCommands()).filter(({ state }) => state === "pending");
      const byProject = Object.groupBy(pending, (command) => command.projectId);
      setCounts(Object.fromEntries(Object.entries(byProject).map(([id, commands = []]) => [id, commands.length])));
    } catch (error) {
      pageLogger.warn("[AgentStatusBar] Failed to load pending chat sync state", error);
    }
  }, []);
  useEffect(() => void read(), [read, projectId, lifecycle, projectCount]);

  async function retry() {
    if (isRetrying) return;
    setRetrying(true);
    try {
      const { retryPendingChatCommands, loadChatsForProject } = chatStore.getState();
      await retryPendingChatCommands(projectId);
      await loadChatsForProject(projectId, { force: true, retryPendingCommands: false });
      await read();
    } catch (error) {
      pageLogger.warn("[AgentStatusBar] Failed to retry pending chat sync:", error);
      notify("warn", messageOf(error, "Failed to retry chat sync"));
    } finally {
      setRetrying(false);
    }
  }
  return { notice: chatSyncPendingNotice(counts[projectId] ?? 0), isRetrying, retry };
}
