import { runWaitingAudioClipEdits } from "@corvane/editors/arrangement";
import { finishAutomationRecording, keepRestOfLanes } from "@corvane/editors/automation";
import { confirmTypedValue } from "@corvane/page/keyboard";

/** What waits for the user to go on: for when the project is left, or the page may be gone. Ends when it is stored. */
export function storeUnfinishedWork(): Promise<void> {
  confirmTypedValue();
  runWaitingAudioClipEdits();
  keepRestOfLanes();
  return finishAutomationRecording();
}
