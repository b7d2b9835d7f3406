import { type AppView, batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { restoreTrackSelection, selectSingleTrack } from "../../../appState/selectionRepair.ts";
import { chosenClipIdOf, selectionStore } from "../../../appState/selectionSlice.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import {
  clickTrackSelection,
  normalizeTrackSelection,
  type SelectionModifiers,
  type TrackListSelection,
} from "../../../appState/trackSelection.ts";

type SelectionView = Pick<AppView, "projectId" | "lists" | "trackId" | "selectedTrackIds" | "trackSelectionAnchorId">;

function trackSelectionSnapshot(view: SelectionView = getAppView()): TrackListSelection {
  return {
    orderedTrackIds: view.lists.tracksByProject.get(view.projectId) ?? [],
    selectedTrackIds: view.selectedTrackIds,
    focusedTrackId: view.trackId || null,
    anchorId: view.trackSelectionAnchorId,
  };
}

/** Every row and every strip asks for it whenever anything has changed. */
const idsByView = new WeakMap<SelectionView, readonly string[]>();

export function selectedTrackIdsOf(view: SelectionView): readonly string[] {
  let ids = idsByView.get(view);
  if (!ids) {
    ids = normalizeTrackSelection(trackSelectionSnapshot(view)).selectedTrackIds;
    idsByView.set(view, ids);
  }
  return ids;
}

export const getSelectedTrackIds = (): readonly string[] => selectedTrackIdsOf(getAppView());

/** Selects the track alone. */
export function selectTrack(trackId: string): void {
  batchAppViewUpdates(() => {
    selectSingleTrack(trackId);
    selectionStore.getState().switchTrack(trackId);
  });
}

export function clickSelectTrack(trackId: string, modifiers: SelectionModifiers = {}): void {
  const before = trackSelectionSnapshot();
  const { selectedTrackIds, anchorId, focusedTrackId } = clickTrackSelection(before, trackId, modifiers);
  batchAppViewUpdates(() => {
    restoreTrackSelection({ selectedTrackIds, anchorId });
    // Also when it is the same one: a clip of it that was chosen isn't any more.
    selectionStore.getState().switchTrack(focusedTrackId);
  });
  meanTracks();
}

/**
 * The tracks that a gesture on this one moves: all that are selected with it. One outside the selection is selected, and
 * meant by the next keys. Who sets the level of the track on whose clip he works goes on with the clip.
 */
export function resolveGestureTrackIds(trackId: string): readonly string[] {
  const selected = getSelectedTrackIds();
  if (selected.includes(trackId)) {
    if (!isClipMeant()) meanTracks();
    return selected;
  }
  selectTrack(trackId);
  meanTracks();
  return [trackId];
}

/** Or its notes. */
function isClipMeant(): boolean {
  const { areTracksMeant, selectedContextArea } = shellStore.getState();
  const selection = selectionStore.getState();
  const clipId = selectedContextArea === "piano-roll" ? selection.activeClipId : chosenClipIdOf(selection);
  return !areTracksMeant && clipId !== null;
}

function meanTracks(): void {
  const { setWorkspaceFocusTarget, setSelectedContextArea } = shellStore.getState();
  setWorkspaceFocusTarget("arrangement");
  setSelectedContextArea("tracks");
}
