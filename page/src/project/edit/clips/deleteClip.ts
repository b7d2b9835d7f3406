/*
 * Deletes a clip and, if it is the open one, closes it without waiting for the store's answer.
 * When the store refuses, what was chosen before comes back, provided the user is still where the
 * closing left them.
 */
import { batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { readChosen, restoreChosen } from "../../../appState/chosen.ts";
import { selectionStore } from "../../../appState/selectionSlice.ts";
import { submitClipDelete } from "../../core/commands/clipCommands.ts";
import type { HistoryGesture } from "../../core/history/historyGesture.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { requireOpenProjectId } from "../openEntities.ts";
import { noteUserPlace } from "../userPlace.ts";
import { activateClip, isActiveClip } from "./openClip.ts";

/** Does nothing when there is no such clip any more. Fails when the store refuses. With a gesture, it is undone with that. */
export async function deleteClip(clipId: string, gesture?: HistoryGesture): Promise<void> {
  const clip = getAppView().entities.clips.get(clipId);
  if (!clip) return;
  const wasActive = isActiveClip(clipId);
  const before = readChosen();
  // Stays false for a clip that wasn't open: nothing was closed, so a failure has nothing to
  // restore.
  let isStillThere = () => false;
  const history = { label: "arrangement", gesture } as const;
  const submission = submitClipDelete(requireOpenProjectId(), clipId, clip.version, { history });
  if (wasActive) {
    batchAppViewUpdates(() => {
      selectionStore.getState().setTrack(clip.trackId, null);
      activateClip(null);
    });
    // Noted after the closing, or that change itself could pass for the user moving on.
    isStillThere = noteUserPlace();
  }
  try {
    requireAcceptedChange(await submission);
  } catch (error) {
    if (isStillThere()) restoreChosen(before);
    throw error;
  }
}
