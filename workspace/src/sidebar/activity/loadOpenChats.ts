import { chatStore } from "@corvane/chat/state";
import { getAuthenticatedUserId } from "@corvane/page/session";
import { untilItWorks } from "../../boot/project/untilItWorks.ts";

/**
 * Lists the open project's chats, and goes on trying: without a way to the hosted service, the browser may still know of a
 * network, and would never tell that it is back.
 */
export function loadOpenChats(projectId: string, signal: AbortSignal): Promise<void> {
  let force = true;
  return untilItWorks(async () => {
    await chatStore.getState().loadChatsForProject(projectId, { force });
    force = false;
    const isDone = chatStore.getState().chatsByProjectId.has(projectId) || getAuthenticatedUserId() === null;
    if (!isDone) throw new Error("The chats couldn't be listed.");
  }, signal);
}
