import { chatStore } from "@corvane/chat/state";
import { getAuthenticatedUserId } from "@corvane/page/session";
import { untilItWorks } from "../../boot/project/untilItWorks.ts";

// Both go on trying: without a way to the hosted service, the browser may still know of a network, and would never tell
// that it is back.

export function loadOpenChats(projectId: string, signal: AbortSignal): Promise<void> {
  let force = true;
  return untilItWorks(async () => {
    await chatStore.getState().loadChatsForProject(projectId, { force });
    force = false;
    assertListed([projectId]);
  }, signal);
}

/** Those of the projects that aren't open. */
export function loadOtherChats(projectIds: readonly string[], signal: AbortSignal): Promise<void> {
  return untilItWorks(async () => {
    const { loadChatsForProject } = chatStore.getState();
    await Promise.all(projectIds.map((id) => loadChatsForProject(id, { retryPendingCommands: false })));
    assertListed(projectIds);
  }, signal);
}

function assertListed(projectIds: readonly string[]): void {
  const { chatsByProjectId } = chatStore.getState();
  const isDone = getAuthenticatedUserId() === null || projectIds.every((id) => chatsByProjectId.has(id));
  if (!isDone) throw new Error("The chats couldn't be listed.");
}
