import { CurrentChatBreadcrumb } from "@corvane/chat/views";
import { SyncStatusChip } from "../sync/SyncStatusChip.tsx";
import { useHeaderArea } from "./headerMenu.ts";

/** Says which project and which chat one is in. */
export const ChatPanelHeader = () => (
  <header {...useHeaderArea()} className="chat-panel-header" data-testid="studio-chat-panel-header">
    <CurrentChatBreadcrumb syncSlot={<SyncStatusChip header />} />
  </header>
);
