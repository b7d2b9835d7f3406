/*
 * Picks from the shell's state whether the chat, the workspace or both are shown, and uses the
 * split only for both. A dragged share goes into the shell's panel sizes and comes back from there
 * as the split's leftPercent. The header's menu is registered here, whichever of the layouts is
 * shown.
 */
import { shellStore } from "@corvane/page/appState";
import type { ReactNode } from "react";
import { ChatPanelHeader } from "./ChatPanelHeader.tsx";
import { ChatWorkspaceSplit } from "./ChatWorkspaceSplit.tsx";
import { useHeaderMenu } from "./headerMenu.ts";
import { isChatPanelHeaderVisible } from "./isChatPanelHeaderVisible.ts";
import "../chrome.css";

/**
 * What is kept under this key is the chat's share in percent.
 */
const SHARE_KEY = "rightPanelWidth";
const DEFAULT_CHAT_SHARE = 33;
const MIN_PANE_WIDTH = 360;

interface ChatWorkspaceLayoutProps {
  readonly chat: ReactNode;
  readonly workspace: ReactNode;
}

/** The chat, the workspace, or both side by side. */
export function ChatWorkspaceLayout({ chat, workspace }: ChatWorkspaceLayoutProps) {
  useHeaderMenu();
  const hasChat = shellStore(isChatPanelHeaderVisible);
  const hasWorkspace = shellStore(({ viewMode, rightPanelOpen }) => viewMode === "falling-notes" || rightPanelOpen);
  // A size that was never stored becomes 0, which fails the range check below and gives the
  // default of 33.
  const share = shellStore(({ panelSizes }) => panelSizes[SHARE_KEY]) ?? 0;
  const chatPane = (
    <section
      className="studio-pane"
      aria-label="Chat"
      data-beside-clips="The chat was clicked last, and no clip or notes. Click those first."
    >
      <ChatPanelHeader />
      {chat}
    </section>
  );
  const workspacePane = (
    <section className="studio-pane" aria-label="Workspace">
      {workspace}
    </section>
  );
  // One pane is left in any case: without falling notes and with the right panel closed, hasChat
  // is true.
  if (!hasWorkspace) return chatPane;
  if (!hasChat) return workspacePane;
  return (
    <ChatWorkspaceSplit
      leftPercent={share > 0 && share <= 100 ? share : DEFAULT_CHAT_SHARE}
      onChange={(percent) => shellStore.getState().setPanelSize(SHARE_KEY, percent)}
      minLeft={MIN_PANE_WIDTH}
      minRight={MIN_PANE_WIDTH}
      left={chatPane}
      right={workspacePane}
    />
  );
}
