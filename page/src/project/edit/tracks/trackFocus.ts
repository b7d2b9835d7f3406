import { batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { projectMetadataPublisher } from "../../../appState/projectMetadataPublisher.ts";
import { restoreTrackSelection, selectSingleTrack, snapshotTrackSelection } from "../../../appState/selectionRepair.ts";
import { focusTrackAndClip } from "../../../appState/selectionSlice.ts";
import { isStillOpen } from "../openEntities.ts";

/** Notes what is selected. Answers how to select it again, for when the change that moved the selection is refused. */
export function rememberTrackFocus(): () => void {
  const { projectId, trackId, activeClipId } = getAppView();
  const selection = snapshotTrackSelection();
  return () => {
    if (!isStillOpen(projectId)) return;
    batchAppViewUpdates(() => {
      focusTrackAndClip(getAppView(), { trackId, activeClipId });
      restoreTrackSelection(selection);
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
