import { shellStore } from "@corvane/page/appState";
import type { ComponentType } from "react";
import { ChangesPanel } from "./ChangesPanel.tsx";

interface WorkspaceEditorsProps {
  /** Of the arrangement, in pixels; undefined until the user has pulled it. */
  readonly workspaceTopHeight: number | undefined;
  onWorkspaceResize(height: number): void;
  onUndo(): void;
  onRedo(): void;
}

interface RightPanelProps extends Pick<WorkspaceEditorsProps, "onUndo" | "onRedo"> {
  readonly Editors: ComponentType<WorkspaceEditorsProps>;
}

const TOP_HEIGHT = "workspaceTopHeight";

/** Beside the chat: what the agent has changed, or the editors. */
export function RightPanel({ Editors, onUndo, onRedo }: RightPanelProps) {
  const isShowingChanges = shellStore.use.rightPanelTab() === "diffs";
  const panelSizes = shellStore.use.panelSizes();
  if (isShowingChanges) return <ChangesPanel />;
  return (
    <Editors
      workspaceTopHeight={panelSizes[TOP_HEIGHT]}
      onWorkspaceResize={(height) => shellStore.getState().setPanelSize(TOP_HEIGHT, height)}
      onUndo={onUndo}
      onRedo={onRedo}
    />
  );
}
