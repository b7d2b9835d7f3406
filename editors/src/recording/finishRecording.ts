import { getAppView } from "@corvane/page/appState";
import { finishAutomationRecording, keepRestOfLanes } from "../automation/recording/transportRecorder.ts";
import { stopTransportPlayback } from "../transport/commands/sharedTransport.ts";
import { RECORDING_STOP_WAIT_MS, stopRecordingAndWait, type TakeEnding } from "./recordingCommands.ts";

/** Takes that have been stopped, on their way into their project. */
const pendingCommits = new Set<Promise<unknown>>();

export function keepPending(commit: Promise<unknown>): void {
  const settled = commit.finally(() => pendingCommits.delete(settled));
  pendingCommits.add(settled);
}

/** For whoever is about to leave the project. What the take would replace stays, since nothing can be undone later. */
export const finishRecordingBeforeLeaving = (projectId: string): Promise<boolean> =>
  finishRecording(projectId, { isLeftBehind: true });

/**
 * For whoever reads the project as a whole: stops the song, and ends when the take and the recorded automation are in the
 * project. Answers false when the take is still being saved after the time that one can wait for it.
 */
export async function finishRecording(projectId: string, ending?: TakeEnding): Promise<boolean> {
  if (!projectId || getAppView().projectId !== projectId) return true;
  // A take that ends stops the song, and what was recorded into lanes is written at once.
  if (ending?.isLeftBehind) keepRestOfLanes();
  // The take has to end before the song does: it is measured by it.
  const finished = finishTake(ending);
  await stopTransportPlayback();
  await finishAutomationRecording();
  return finished;
}

/** Ends a running take, and waits until it is in the project. False when that takes longer than one can wait for it. */
export async function finishTake(ending?: TakeEnding): Promise<boolean> {
  const isSaved = await stopRecordingAndWait(RECORDING_STOP_WAIT_MS, ending);
  const { promise: isLate, resolve } = Promise.withResolvers<boolean>();
  const timeout = setTimeout(() => resolve(false), RECORDING_STOP_WAIT_MS);
  const isWritten = await Promise.race([Promise.all(pendingCommits).then(() => true), isLate]);
  clearTimeout(timeout);
  return isSaved && isWritten;
}
