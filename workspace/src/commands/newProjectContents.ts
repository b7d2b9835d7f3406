import { chatStore } from "@corvane/chat/state";
import { type DesktopPage, shellStore } from "@corvane/page/appState";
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

/** `pageBefore` is what was shown when the project was asked for. Who has gone elsewhere meanwhile stays there. */
export async function showNewProject(
  projectId: string,
  pageBefore: DesktopPage,
  onProjectSelected?: () => void,
): Promise<void> {
  await chatStore.getState().loadChatsForProject(projectId, { force: true });
  const { activeDesktopPage, setActiveDesktopPage, setViewMode } = shellStore.getState();
  if (activeDesktopPage === pageBefore) {
    setActiveDesktopPage("workspace");
    setViewMode("workspace");
  }
  onProjectSelected?.();
}
