// How the selection follows the project, when somebody else's change or a newer state arrives.

import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import { getAppView } from "./appView.ts";
import { assignedInstrumentDisplayId } from "./instrumentDisplayId.ts";
import type { ProjectLists } from "./projectView.ts";
import { focusTrackAndClip, type SelectedTracks, selectionStore } from "./selectionSlice.ts";
import { normalizeTrackSelection, singleTrackSelection } from "./trackSelection.ts";

export const clipContentChanged = (before: ClipRecord | undefined, after: ClipRecord | undefined): boolean =>
  !before || !after || before.ravoscript !== after.ravoscript || before.version !== after.version;

export const trackInstrumentChanged = (before: TrackRecord | undefined, after: TrackRecord | undefined): boolean =>
  !before ||
  !after ||
  before.version !== after.version ||
  assignedInstrumentDisplayId(before) !== assignedInstrumentDisplayId(after);

/** Whether clips came, went or changed places on the track. */
export function trackClipListChanged(before: ProjectLists, after: ProjectLists, trackId: string): boolean {
  const [old = [], next = []] = [before, after].map(({ clipsByTrack }) => clipsByTrack.get(trackId));
  return old.length !== next.length || old.some((clipId, index) => clipId !== next[index]);
}

/** Looks at the current selection again, if it belongs to this project. */
export function reselectTrackInProject(projectId: string): void {
  const view = getAppView();
  if (view.entities.tracks.get(view.trackId)?.projectId === projectId) focusTrackAndClip(view);
}

/** Drops tracks from the selection that the list no longer has. */
export function reconcileTrackSelection(orderedTrackIds: readonly string[], focusedTrackId: string | null): void {
  const { selectedTrackIds, anchorId } = normalizeTrackSelection({
    orderedTrackIds,
    focusedTrackId,
    ...snapshotTrackSelection(),
  });
  restoreTrackSelection({ selectedTrackIds, anchorId });
}

export const selectSingleTrack = (trackId: string | null): void => restoreTrackSelection(singleTrackSelection(trackId));

/** For a command that selects what it makes, and gives the selection back when it is refused. */
export function snapshotTrackSelection(): SelectedTracks {
  const { selectedTrackIds, trackSelectionAnchorId } = selectionStore.getState();
  return { selectedTrackIds, anchorId: trackSelectionAnchorId };
}

export const restoreTrackSelection = (selection: SelectedTracks): void =>
  selectionStore.getState().setTrackListSelection(selection);
