/*
 * Keeps the run states in the sidebar fresh and returns the time from which its rows count back.
 * Each stored activity goes through presentRun, and the runs that are left decide both how fast
 * the clock ticks and whether the runs are polled. Clock and polling rest while the sidebar is
 * closed; the refresh when generation changes and the marking of the open chat as viewed don't
 * depend on that.
 */
import { chatActivityStore, chatStore, useChatStreamCapacity } from "@corvane/chat/state";
import { pageLogger } from "@corvane/page/log";
import { sessionStore } from "@corvane/page/session";
import { useEffect, useLayoutEffect, useState } from "react";
import { presentRun } from "./presentRun.ts";

const WORKING_TICK_MS = 1000;
const IDLE_TICK_MS = 30_000;
const POLL_MS = 2000;

/** The time by which the rows tell how long ago things were; it goes by seconds while an agent works. */
export function useSidebarActivityClock(isOpen: boolean): number {
  const { activeGenerationCount, runLedgerTerminalVersion, isChatGenerating } = useChatStreamCapacity();
  const activities = chatActivityStore.use.activityByChatId();
  const openProjectId = sessionStore.use.projectId();
  const runs = [...activities.values()].flatMap((activity) => {
    const run = presentRun(activity, openProjectId, isChatGenerating(activity.chatId));
    return run ? { chatId: activity.chatId, ...run } : [];
  });
  const isAtWork = activeGenerationCount > 0;
  // A run that waits for an approval doesn't make the clock fast. With one such run and no
  // generation, the clock ticks every 30 s, while polling goes on every 2 s because the lifecycle
  // is still "running".
  const isActive =
    isAtWork ||
    runs.some(
      ({ chatId, lifecycle, needsApproval }) => !needsApproval && (lifecycle === "running" || isChatGenerating(chatId)),
    );
  const isPolling = isOpen && (isAtWork || runs.some(({ lifecycle }) => lifecycle === "running"));

  // Both dependencies are mere triggers, since the refresh takes no arguments. Without void, React
  // would get the promise as a cleanup function.
  useEffect(() => void refreshRuns(), [activeGenerationCount, runLedgerTerminalVersion]);
  useEffect(() => {
    if (!isPolling) return undefined;
    const timer = setInterval(refreshRuns, POLL_MS);
    return () => clearInterval(timer);
  }, [isPolling]);
  useMarkViewed();
  return useClock(isOpen, isActive ? WORKING_TICK_MS : IDLE_TICK_MS);
}

function useClock(isRunning: boolean, tickMs: number): number {
  const [now, setNow] = useState(Date.now);
  // Before anything is painted: after a long time closed, the old times would be seen.
  useLayoutEffect(() => {
    // While closed, the last time stays as it is.
    if (!isRunning) return undefined;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), tickMs);
    return () => clearInterval(timer);
  }, [isRunning, tickMs]);
  return now;
}

/** What the agent did in the chat that is open has been seen. */
function useMarkViewed(): void {
  const chatId = chatStore.use.currentChatId();
  const endedAt = chatActivityStore(({ activityByChatId }) =>
    chatId ? activityByChatId.get(chatId)?.latestRun?.terminalAt : null,
  );
  // Another end of a run is to be seen anew.
  useEffect(() => {
    const projectId = chatId && projectOfChat(chatId);
    if (!projectId) return;
    chatActivityStore
      .getState()
      .markViewed({ projectId, chatId, at: Date.now() })
      .catch((error) => pageLogger.warn("Failed to mark chat viewed", error));
  }, [chatId, endedAt]);
}

function projectOfChat(chatId: string): string | undefined {
  // The loaded lists are asked first, then the recorded activity; a chat in neither is taken to
  // belong to the open project.
  const lists = [...chatStore.getState().chatsByProjectId];
  const listed = lists.find(([, chats]) => chats.some(({ id }) => id === chatId))?.[0];
  return (
    listed ?? chatActivityStore.getState().activityByChatId.get(chatId)?.projectId ?? sessionStore.getState().projectId
  );
}

/**
 * A failure ends in the log, so callers can drop the promise without an unhandled rejection.
 */
const refreshRuns = (): Promise<void> =>
  chatActivityStore
    .getState()
    .refreshLatestRuns()
    .catch((error) => pageLogger.warn("Failed to refresh sidebar run status", error));
