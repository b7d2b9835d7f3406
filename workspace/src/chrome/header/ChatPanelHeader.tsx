import { chatStore } from "@corvane/chat/state";
import { sessionStore } from "@corvane/page/session";
import { SyncStatusChip } from "../sync/SyncStatusChip.tsx";
import { useHeaderArea } from "./headerMenu.ts";

/** Says which project and which chat one is in. */
export function ChatPanelHeader() {
  const projectName = sessionStore.use.projectName();
  const chatTitle = chatStore(
    ({ availableChats, currentChatId }) => availableChats.find(({ id }) => id === currentChatId)?.title,
  );
  return (
    <header {...useHeaderArea()} className="chat-panel-header" data-testid="studio-chat-panel-header">
      <SyncStatusChip header />
      <span className="label cut" title={projectName} data-testid="studio-current-project">
        {projectName || "None"}
      </span>
      <span className="label">/</span>
      <span className="cut" title={chatTitle ?? undefined}>
        {chatTitle || "New Chat"}
      </span>
    </header>
  );
}
