import { chatStore } from "@corvane/chat/state";
import { arrangementLayoutStore } from "@corvane/editors/arrangement";
import { type AppView, selectionStore, shellStore } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { type ProjectChat, projectChats, projectStore } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";

/** The user begins on the track where they left the project, or else on the first one. */
export function selectDefaultTrack({ lists, trackId }: AppView, projectId: string): void {
  const trackIds = lists.tracksByProject.get(projectId) ?? [];
  if (trackIds.length === 0 || trackIds.includes(trackId)) return;
  const { selectedTrackId } = arrangementLayoutStore.getState().arrangementLayoutByProject.get(projectId) ?? {};
  const beginningId = trackIds.find((id) => id === selectedTrackId) ?? trackIds[0]!;
  const { setTrackListSelection, switchTrack } = selectionStore.getState();
  setTrackListSelection({ selectedTrackIds: [beginningId], anchorId: beginningId });
  switchTrack(beginningId);
}

/** The user begins in the chat that was changed last. */
export function selectDefaultChat(): void {
  const { availableChats, currentChatId, switchChat } = projectChats();
  const isChatThere = availableChats.some(({ id }) => id === currentChatId);
  if (isChatThere || (availableChats.length === 0 && currentChatId !== null)) return;
  const { rightPanelOpen, rightPanelTab } = shellStore.getState();
  switchChat(latestOf(availableChats)?.id ?? null);
  // That opens the workspace too, which the user may have closed since the project began to load.
  shellStore.setState({ rightPanelOpen, rightPanelTab });
}

/**
 * A published project often comes to another device without a chat, and a message that was sent while it opened waits for one.
 * Whoever makes a project here makes its first chat, too.
 */
export async function beginAwaitedChat(projectId: string): Promise<void> {
  const { messageBeforeChat, currentChatId, availableChats, createChat } = chatStore.getState();
  const project = projectStore.getState().projects.find(({ id }) => id === projectId);
  if (messageBeforeChat?.projectId !== projectId || project?.lifecycle === "local_only") return;
  if (currentChatId || availableChats.length > 0) return;
  try {
    await createChat("New Chat", projectId);
  } catch (error) {
    pageLogger.warn("[ProjectResourceManager] No chat for the message that waits for one:", error);
    if (sessionStore.getState().projectId !== projectId) return;
    // Back to where it was written, to be sent again.
    chatStore.setState((state) => ({
      messageBeforeChat: null,
      draftBeforeChat: [state.messageBeforeChat?.text, state.draftBeforeChat].filter(Boolean).join("\n\n"),
    }));
  }
}

/** Of equally old ones the first. */
const latestOf = (chats: readonly ProjectChat[]): ProjectChat | undefined =>
  chats.toSorted((one, other) => timeOf(other) - timeOf(one))[0];

const timeOf = ({ updatedAt }: ProjectChat): number => Date.parse(updatedAt) || 0;
