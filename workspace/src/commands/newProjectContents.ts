import { chatStore } from "@corvane/chat/state";
import { shellStore } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";

/** A project that gets no chat is opened all the same. Answers the chat's id. */
export async function createFirstChat(projectId: string, failureText: string): Promise<string | null> {
  try {
    // It becomes the current one, unless the user has gone to another project meanwhile.
    return (await chatStore.getState().createChat("New Chat", projectId)).id;
  } catch (error) {
    pageLogger.warn(failureText, error);
    return null;
  }
}

export async function showNewProject(projectId: string, onProjectSelected?: () => void): Promise<void> {
  await chatStore.getState().loadChatsForProject(projectId, { force: true });
  shellStore.getState().setActiveDesktopPage("workspace");
  onProjectSelected?.();
}
