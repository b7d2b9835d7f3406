import "./workspace.css";
import { shellStore } from "@corvane/page/appState";
import { useWorkspaceContextMenu } from "@corvane/page/ui/menu/contextMenu";
import type { MouseEvent } from "react";
import { useArrangementCommands } from "../arrangement/commands/useArrangementCommands.tsx";
import { TrackHeaderRow } from "../arrangement/headers/TrackHeaderRow.tsx";
import { type ArrangementParts, ArrangementView } from "../arrangement/index.ts";
import { DetailPanel, type DetailPanelProps } from "./detail/DetailPanel.tsx";
import { DEVICE_VIEW_PANEL_HEIGHT, editorsLayout } from "./editorsLayout.ts";
import { WorkspaceVerticalSplit } from "./split/WorkspaceVerticalSplit.tsx";

const PARTS: ArrangementParts = { useCommands: useArrangementCommands, TrackHeaderRow };
/** Always the same element, so that a drag of the split renders it only for its own new height. */
const ARRANGEMENT = <ArrangementView parts={PARTS} />;

export interface WorkspaceArrangementAreaProps extends DetailPanelProps {
  /**
   * The arrangement's height in pixels, as it is while no devices stand under the clip. Undefined until the user has
   * pulled it.
   */
  readonly workspaceTopHeight: number | undefined;
  readonly onWorkspaceResize: (topHeight: number) => void;
}

/** The arrangement above and the detail panel below, as far as they are shown. */
export function WorkspaceArrangementArea(props: WorkspaceArrangementAreaProps) {
  const { workspaceTopHeight, onWorkspaceResize, onUndo, onRedo } = props;
  const { openMenu } = useWorkspaceContextMenu();
  const { use: shell } = shellStore;
  const isArrangementShown = shell.arrangementViewVisible();
  const isDetailShown = shell.detailPanelVisible();
  const { isDeviceOnly, stackedHeight, ...bounds } = editorsLayout({
    clipViewVisible: shell.clipViewVisible(),
    deviceViewVisible: shell.deviceViewVisible(),
    mixViewVisible: shell.mixViewVisible(),
  });

  // Where the devices take more than the arrangement had, it has its usual share of the rest.
  const pulledHeight = workspaceTopHeight === undefined ? undefined : workspaceTopHeight - stackedHeight;

  function openWorkspaceMenu(event: MouseEvent) {
    // What a menu or a dialog gets that was opened from here arrives here too.
    if (event.defaultPrevented || !event.currentTarget.contains(event.target as Node)) return;
    event.preventDefault();
    openMenu({ area: "workspace", x: event.clientX, y: event.clientY });
  }

  const arrangement = isArrangementShown && ARRANGEMENT;
  const detail = isDetailShown && <DetailPanel onUndo={onUndo} onRedo={onRedo} />;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: all in the menu can be reached by other ways.
    <div className="workspace-area" onContextMenu={openWorkspaceMenu}>
      {arrangement && detail ? (
        <WorkspaceVerticalSplit
          {...bounds}
          pulledTopPixels={pulledHeight !== undefined && pulledHeight < 0 ? undefined : pulledHeight}
          onChange={(topHeight) => onWorkspaceResize(topHeight + stackedHeight)}
        >
          {[arrangement, detail]}
        </WorkspaceVerticalSplit>
      ) : (
        arrangement ||
        (detail && (
          <div
            className="detail-alone"
            data-detail-panel-fit={isDeviceOnly ? "device" : undefined}
            style={isDeviceOnly ? { height: DEVICE_VIEW_PANEL_HEIGHT } : { flex: 1 }}
          >
            {detail}
          </div>
        )) || <HiddenPanelsHint />
      )}
    </div>
  );
}

function HiddenPanelsHint() {
  return (
    <div className="empty">
      <h2>Workspace panels are hidden</h2>
      <p>Right-click anywhere here to show the arrangement view, detail panel, or tracks panel.</p>
    </div>
  );
}
