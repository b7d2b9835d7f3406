import { type ShellState, shellStore } from "@corvane/page/appState";

/** The sync chip stands in that header, or else in the status bar. */
export const isChatPanelHeaderVisible = ({
  viewMode,
  rightPanelOpen,
  chatPanelVisible,
}: Pick<ShellState, "viewMode" | "rightPanelOpen" | "chatPanelVisible">): boolean =>
  viewMode !== "falling-notes" && (!rightPanelOpen || chatPanelVisible);

export const useIsChatPanelHeaderVisible = (): boolean => shellStore(isChatPanelHeaderVisible);
