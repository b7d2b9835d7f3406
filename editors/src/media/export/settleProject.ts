import { getAppView } from "@corvane/page/appState";
import { submitPlannedProjectMutation } from "@corvane/page/project/core";
import { getIdlePreloadInFlight } from "@corvane/playback/player";
import { finishRecordingBeforeLeaving } from "../../recording/finishRecording.ts";

/**
 * Stops the song, and ends when all that was recorded and changed so far is in the store. What is read then stays as it
 * is: the stop itself changes the project, since it writes the recorded automation.
 */
export async function settleProject(): Promise<void> {
  const { projectId } = getAppView();
  if (!(await finishRecordingBeforeLeaving(projectId))) {
    throw new Error("A take is still being saved. Try again in a moment.");
  }
  await waitForQueuedChanges(projectId);
  // A project that has just been opened is still being made ready for its sound.
  await getIdlePreloadInFlight();
}

/** Takes its turn after all changes that were asked for before, and changes nothing. */
async function waitForQueuedChanges(projectId: string): Promise<void> {
  await submitPlannedProjectMutation(projectId, () => {
    throw new Error("There is nothing to change");
  });
}
