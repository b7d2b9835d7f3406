import { beginHistoryGesture, currentHistory, onHistoryAvailability } from "@corvane/page/project/core";

/**
 * An undo that is pressed while a take is being saved means the take, unless something else has been edited since it was
 * stopped. Answers how to end the wait. If the take wasn't saved, such an undo takes nothing back.
 */
export function letUndoWait(): (isSaved: boolean) => void {
  const history = currentHistory();
  const newestStep = () => history?.undo.at(-1)?.steps.at(-1);
  const before = newestStep();
  const gesture = beginHistoryGesture("arrangement");
  const end = (isSaved: boolean) => {
    stopListening();
    if (isSaved) gesture.seal();
    else gesture.fail();
  };
  const stopListening = onHistoryAvailability(() => {
    const step = newestStep();
    // The take itself may still be refused.
    if (step !== before && step?.status !== "pending") end(true);
  });
  return end;
}
