import { type AppView, batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { projectMetadataPublisher } from "../../../appState/projectMetadataPublisher.ts";
import { restoreTrackSelection, selectSingleTrack } from "../../../appState/selectionRepair.ts";
import { chosenClipIdOf, focusTrackAndClip, selectionStore } from "../../../appState/selectionSlice.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import { isGoingByTab } from "../../../keyboard/focusedElement.ts";
import { isStillOpen } from "../openEntities.ts";
import { noteUserPlace } from "../userPlace.ts";

/**
 * Moves the selection with a change that may still be refused. Answers how to select again what was selected before it:
 * whoever has chosen something else since stays there.
 */
export function moveTrackFocus(before: AppView, move: () => void): () => void {
  batchAppViewUpdates(move);
  const isStillThere = noteUserPlace();
  return () => void (isStillThere() && restoreTrackFocus(before));
}

type TrackFocus = Pick<
  AppView,
  "trackId" | "activeClipId" | "clipOpenWithTrack" | "selectedTrackIds" | "trackSelectionAnchorId"
>;

function restoreTrackFocus(focus: TrackFocus): void {
  const { trackId, activeClipId, clipOpenWithTrack, selectedTrackIds, trackSelectionAnchorId: anchorId } = focus;
  batchAppViewUpdates(() => {
    focusTrackAndClip(getAppView(), { trackId, activeClipId });
    restoreTrackSelection({ selectedTrackIds, anchorId });
    selectionStore.setState({ clipOpenWithTrack });
  });
}

interface FocusBefore extends TrackFocus {
  /** All that were made in one step, and selected together. */
  readonly newTrackIds: readonly string[];
}

/** For each track that was made here and selected at once, by its id. */
const focusBeforeTrack = new Map<string, FocusBefore>();

export function rememberFocusBefore(newTrackId: string, view: AppView, newTrackIds = [newTrackId]): void {
  const { trackId, activeClipId, clipOpenWithTrack, selectedTrackIds, trackSelectionAnchorId } = view;
  const focus = { trackId, activeClipId, clipOpenWithTrack, selectedTrackIds, trackSelectionAnchorId };
  focusBeforeTrack.set(newTrackId, { ...focus, newTrackIds });
}

/**
 * Whoever takes back a new track goes on where he was before it, and whoever redoes it is on it again. `before` is what was
 * selected until the undo or redo. Answers whether it has chosen what the next keys are for.
 */
export function followTrackHistory(before: AppView): boolean {
  const { entities, lists } = getAppView();
  const { tracks } = entities;
  const focus = tracks.has(before.trackId) ? undefined : focusBeforeTrack.get(before.trackId);
  const isBack = focus !== undefined && tracks.has(focus.trackId);
  if (isBack) {
    restoreTrackFocus(focus);
    // The new track was meant. The next Ctrl+D would copy the whole track of the clip that was chosen before.
    if (chosenClipIdOf(focus) && !isGoingByTab()) shellStore.getState().setSelectedContextArea("arrangement");
  }
  const broughtBack = [...tracks.keys()].find((id) => !before.entities.tracks.has(id) && focusBeforeTrack.has(id));
  if (!broughtBack) return isBack;
  showTrackWithClip(broughtBack, lists.clipsByTrack.get(broughtBack)?.[0] ?? null);
  const { newTrackIds } = focusBeforeTrack.get(broughtBack)!;
  const selectedTrackIds = newTrackIds.filter((id) => !before.entities.tracks.has(id));
  restoreTrackSelection({ selectedTrackIds, anchorId: broughtBack });
  shellStore.getState().setSelectedContextArea("tracks");
  return true;
}

/** Selects the track alone, and opens the clip. Nobody has chosen that: what comes next is meant for the track. */
export function showTrackWithClip(trackId: string, activeClipId: string | null): void {
  batchAppViewUpdates(() => {
    focusTrackAndClip(getAppView(), { trackId, activeClipId });
    selectionStore.setState({ clipOpenWithTrack: selectionStore.getState().activeClipId });
    selectSingleTrack(trackId);
  });
}

/** The page says that the project loads for as long as the change is on its way. */
export async function whileProjectLoads<Result>(projectId: string, run: () => Promise<Result>): Promise<Result> {
  projectMetadataPublisher.setProjectLoading(true);
  try {
    return await run();
  } finally {
    if (isStillOpen(projectId)) projectMetadataPublisher.setProjectLoading(false);
  }
}
