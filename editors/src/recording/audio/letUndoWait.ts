import {
  beginHistoryGesture,
  currentHistory,
  type HistoryGesture,
  isNewestGesture,
  onHistoryAvailability,
} from "@corvane/page/project/core";

interface UndoWait {
  /** For the take's clip. */
  readonly gesture: HistoryGesture;
  end(isSaved: boolean): void;
}

/**
 * An undo that is pressed while a take is being saved means the take. It takes nothing back if that isn't saved, or if
 * something else is edited first. Whoever presses it after such an edit means that.
 */
export function letUndoWait(): UndoWait {
  const history = currentHistory();
  const newestStep = () => history?.undo.at(-1)?.steps.at(-1);
  const before = newestStep();
  const stepsBefore = history?.recordedSteps;
  const gesture = beginHistoryGesture("arrangement");
  const end = (isSaved: boolean) => {
    stopListening();
    if (isSaved) gesture.seal();
    else gesture.fail();
  };
  const stopListening = onHistoryAvailability(() => {
    // An earlier undo may only now have taken its step away.
    if (history?.recordedSteps === stepsBefore) return;
    const step = newestStep();
    // The take itself may still be refused.
    if (step !== before && step?.status !== "pending") end(isNewestGesture(gesture));
  });
  return { gesture, end };
}
