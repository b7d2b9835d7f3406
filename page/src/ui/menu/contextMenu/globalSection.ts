/*
 * Builds the section with undo, redo and the workspace view submenu from a snapshot of the shell's
 * state. It changes nothing itself: labels and disabled flags are fixed when it is built, and the
 * items carry actions or commands to run later. The caller has to build it again when one of the
 * values changes.
 */
import type { ShellState } from "../../../appState/shellSlice.ts";
import type { ContextMenuSection } from "./contextMenuItems.ts";

/**
 * Names just the values and actions that the items use. The two history flags aren't part of the
 * shell's state and come from the caller.
 */
type GlobalSectionState = Pick<
  ShellState,
  | "arrangementViewVisible"
  | "detailPanelVisible"
  | "tracksPanelVisible"
  | "rightPanelOpen"
  | "viewMode"
  | "toggleArrangementView"
  | "toggleDetailPanel"
  | "toggleTracksPanel"
  | "toggleRightPanel"
  | "showEditors"
  | "setRightPanelTab"
  | "setViewMode"
> & { readonly canUndo: boolean; readonly canRedo: boolean };

/** What every context menu of the workspace ends with. */
export function buildGlobalSection(state: GlobalSectionState): ContextMenuSection {
  // The label names what a click will do, not the present state: a visible detail panel gives
  // "Hide detail panel".
  const hideOrShow = (isVisible: boolean, what: string) => `${isVisible ? "Hide" : "Show"} ${what}`;
  const isFalling = state.viewMode === "falling-notes";
  // Returns the handler instead of running it, so building the menu doesn't switch any panel.
  const showRightPanel = (tab: ShellState["rightPanelTab"]) => () => {
    // The header has this menu over the falling notes, too.
    state.showEditors();
    state.setRightPanelTab(tab);
  };
  // The ids also look up the icons, so renaming "global-undo" here alone would lose its icon.
  // Items with a command leave the work to the command dispatcher, the others call their action
  // directly.
  return {
    id: "global",
    title: "Global",
    items: [
      { id: "global-undo", label: "Undo", command: "edit.undo", disabled: !state.canUndo },
      { id: "global-redo", label: "Redo", command: "edit.redo", disabled: !state.canRedo },
      {
        id: "global-workspace-view",
        label: "Workspace view",
        submenu: [
          {
            id: "global-toggle-arrangement",
            label: hideOrShow(state.arrangementViewVisible, "arrangement view"),
            onSelect: state.toggleArrangementView,
          },
          {
            id: "global-toggle-detail-panel",
            label: hideOrShow(state.detailPanelVisible, "detail panel"),
            onSelect: state.toggleDetailPanel,
          },
          { id: "global-show-mix", label: "Show mix", command: "view.show-mix" },
          {
            id: "global-toggle-tracks",
            label: hideOrShow(state.tracksPanelVisible, "tracks panel"),
            onSelect: state.toggleTracksPanel,
          },
          {
            id: "global-toggle-right-panel",
            label: hideOrShow(state.rightPanelOpen, "side panel"),
            onSelect: state.toggleRightPanel,
          },
          { id: "global-show-changes-panel", label: "Show changes panel", onSelect: showRightPanel("diffs") },
          { id: "global-show-workspace-panel", label: "Show workspace panel", onSelect: showRightPanel("workspace") },
          {
            id: "global-toggle-view",
            label: isFalling ? "Switch to workspace view" : "Switch to falling notes view",
            // Label and target come from the same snapshot and so agree: over "falling-notes" the
            // row offers the workspace view and sets "workspace".
            onSelect: () => state.setViewMode(isFalling ? "workspace" : "falling-notes"),
          },
        ],
      },
    ],
  };
}
