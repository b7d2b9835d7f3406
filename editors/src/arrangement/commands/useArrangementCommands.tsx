import { shellStore } from "@corvane/page/appState";
import type { ArrangementCommands, ArrangementCommandsHost } from "../view/arrangementParts.ts";
import { ArrangementEmptyState } from "./ArrangementEmptyState.tsx";
import { ArrangementToolbar } from "./ArrangementToolbar.tsx";
import { useArrangementContextMenus } from "./useArrangementContextMenus.ts";
import { useArrangementEditCommands } from "./useArrangementEditCommands.ts";
import { useArrangementNewTrackActions } from "./useArrangementNewTrackActions.ts";

/** All that is done in the arrangement without dragging. */
export function useArrangementCommands(host: ArrangementCommandsHost): ArrangementCommands {
  const newTracks = useArrangementNewTrackActions();
  const isTracksPanelVisible = shellStore.use.tracksPanelVisible();
  useArrangementEditCommands(host);
  return {
    ...useArrangementContextMenus(newTracks),
    toolbar: <ArrangementToolbar actions={newTracks} />,
    emptyState: (dropZone) => (
      <>
        <ArrangementEmptyState actions={newTracks} dropZone={dropZone} />
        {/* The toolbar shows it while it is there. */}
        {!isTracksPanelVisible && newTracks.importDialog}
      </>
    ),
  };
}
