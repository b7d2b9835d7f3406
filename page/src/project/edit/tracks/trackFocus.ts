import { batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { type Chosen, restoreChosen } from "../../../appState/chosen.ts";
import { projectMetadataPublisher } from "../../../appState/projectMetadataPublisher.ts";
import { selectSingleTrack } from "../../../appState/selectionRepair.ts";
import { focusTrackAndClip, selectionStore } from "../../../appState/selectionSlice.ts";
import { isStillOpen } from "../openEntities.ts";
import { noteUserPlace } from "../userPlace.ts";

/**
 * Moves the selection with a change that may still be refused. Answers how to select again what was selected before it:
 * whoever has chosen something else since stays there.
 */
export function moveTrackFocus(before: Chosen, move: () => void): () => void {
  batchAppViewUpdates(move);
  const isStillThere = noteUserPlace();
  return () => void (isStillThere() && restoreChosen(before));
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
