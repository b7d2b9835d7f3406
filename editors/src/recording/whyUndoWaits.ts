import { automationRecorder } from "../automation/recording/AutomationRecorder.ts";
import { isTakeRunning, recordingStore } from "./recordingSlice.ts";

/**
 * What is recorded is an edit only once it has ended: Undo would take back the one before it, which nothing could redo
 * afterwards. Redo needn't wait: after that it would find nothing.
 */
export function whyUndoWaits(): string | null {
  if (isTakeRunning(recordingStore.getState().recordingStatus)) {
    return "Stop the recording first. Then Undo takes it back.";
  }
  return automationRecorder.isNextToUndo()
    ? "Stop the song first, which saves the automation that you recorded. What is undone before that can't be redone."
    : null;
}
