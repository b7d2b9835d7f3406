/*
 * Joins the arrangement's menus, toolbar, empty state and import dialog around one shared set of
 * new-track actions, and sets up the editing shortcuts for the same host.
 */
import type { ArrangementCommands, ArrangementCommandsHost } from "../view/arrangementParts.ts";
import { ArrangementEmptyState } from "./ArrangementEmptyState.tsx";
import { ArrangementToolbar } from "./ArrangementToolbar.tsx";
import { useArrangementContextMenus } from "./useArrangementContextMenus.ts";
import { useArrangementEditCommands } from "./useArrangementEditCommands.ts";
import { useArrangementNewTrackActions } from "./useArrangementNewTrackActions.ts";

/** All that is done in the arrangement without dragging. */
export function useArrangementCommands(host: ArrangementCommandsHost): ArrangementCommands {
  // Called once and passed on: a second call would hold its own import state, and the toolbar
  // wouldn't know of an import begun in a menu.
  const newTracks = useArrangementNewTrackActions();
  useArrangementEditCommands(host);
  return {
    ...useArrangementContextMenus(newTracks, host.reveal),
    toolbar: <ArrangementToolbar actions={newTracks} />,
    emptyState: (dropZone) => <ArrangementEmptyState actions={newTracks} dropZone={dropZone} />,
    dialog: newTracks.importDialog,
  };
}
