import { type AppView, batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { projectMetadataPublisher } from "../../../appState/projectMetadataPublisher.ts";
import { restoreTrackSelection, selectSingleTrack } from "../../../appState/selectionRepair.ts";
import { focusTrackAndClip, selectionStore } from "../../../appState/selectionSlice.ts";
import { isStillOpen } from "../openEntities.ts";
import { noteUserPlace } from "../userPlace.ts";

/**
 * Moves the selection with a change that may still be refused. Answers how to select again what was selected before it:
 * whoever has chosen something else since stays there.
 */
export function moveTrackFocus(before: AppView, move: () => void): () => void {
  batchAppViewUpdates(move);
  const isStillThere = noteUserPlace();
  return () => {
    if (!isStillThere()) return;
    const { trackId, activeClipId, clipOpenWithTrack, selectedTrackIds, trackSelectionAnchorId: anchorId } = before;
    batchAppViewUpdates(() => {
      focusTrackAndClip(getAppView(), { trackId, activeClipId });
      restoreTrackSelection({ selectedTrackIds, anchorId });
      selectionStore.setState({ clipOpenWithTrack });
    });
  };
}

/** Selects the track alone, and opens the clip. */
export function showTrackWithClip(trackId: string, activeClipId: string | null): void {
  batchAppViewUpdates(() => {
    focusTrackAndClip(getAppView(), { trackId, activeClipId });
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
