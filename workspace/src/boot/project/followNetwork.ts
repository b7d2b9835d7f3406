import { chatStore } from "@corvane/chat/state";
import { getAgentApiService } from "@corvane/page/api";
import { projectStore } from "@corvane/page/project/catalog";
import { onBackOnline } from "@corvane/page/project/sync";
import { getAuthenticatedUserId, sessionStore } from "@corvane/page/session";
import { untilItWorks } from "./untilItWorks.ts";

/** Lets go on what has waited for the network in any project, whichever is open. */
export function followNetwork(): void {
  let trying = new AbortController();

  async function goOn(): Promise<void> {
    if (getAuthenticatedUserId() === null) return;
    // The network is there before it can be used, and what follows is tried only once.
    await getAgentApiService().listProjects();
    // With the list, the edits and deletions of all projects go to the service.
    void projectStore.getState().loadProjects();
    void refreshChats();
  }

  onBackOnline(() => {
    trying.abort();
    trying = new AbortController();
    void untilItWorks(goOn, trying.signal);
  });
}

/** A project that was opened without a network has shown none of the service's chats. Both steps log what goes wrong. */
async function refreshChats(): Promise<void> {
  const { retryPendingChatCommands, loadChats } = chatStore.getState();
  await retryPendingChatCommands().catch(() => {});
  const { projectId } = sessionStore.getState();
  if (projectId) await loadChats(projectId);
}
