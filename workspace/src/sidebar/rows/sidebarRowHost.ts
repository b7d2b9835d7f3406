import type { AgentCard } from "@corvane/chat/review";
import type { MenuAnchor } from "../menus/SidebarMenu.tsx";
import type { SidebarActions } from "../sidebarActions.ts";

/** What every row gets from the sidebar in which it stands. */
export interface SidebarRowHost {
  readonly now: number;
  readonly openProjectId: string;
  readonly currentChatId: string | null;
  readonly isChatGenerating: (chatId: string) => boolean;
  readonly actions: SidebarActions;
  /** One of the sidebar's menus is open, so nothing else floats beside it. */
  readonly hasMenu: boolean;
  readonly menuProjectId: string | null;
  readonly menuChatId: string | null;
  readonly onProjectMenu: (projectId: string, anchor: MenuAnchor) => void;
  readonly onAgentMenu: (card: AgentCard, anchor: MenuAnchor) => void;
}
