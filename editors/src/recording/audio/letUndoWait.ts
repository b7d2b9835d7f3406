import { beginHistoryGesture, currentHistory, onHistoryAvailability } from "@corvane/page/project/core";

/**
 * An undo that is pressed while a take is being saved means the take, unless something else has been edited since it was
 * stopped. Answers how to end the wait.
 */
export function letUndoWait(): () => void {
  const history = currentHistory();
  const stepsBefore = history?.recordedSteps;
  const gesture = beginHistoryGesture("arrangement");
  const end = () => {
    stopListening();
    gesture.seal();
  };
  const stopListening = onHistoryAvailability(() => history?.recordedSteps !== stepsBefore && end());
  return end;
}
