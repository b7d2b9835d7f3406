import { heldKey } from "@corvane/page/keyboard";
import {
  beginHistoryGesture,
  type HistoryGesture,
  type HistoryLabel,
  isNewestGesture,
} from "@corvane/page/project/core";
import { currentWheelSwipe } from "@corvane/page/ui";

/** What has changed a value last, if it may go on. */
let latest: { readonly movement: object; readonly history: HistoryGesture } | null = null;

/**
 * The step to undo of a value that a hand changes. Each turn of the wheel is an edit of its own, as is each repeat of a held
 * key: those of one swipe, or of one press, are undone as one.
 */
export function beginValueGesture(label: HistoryLabel): HistoryGesture {
  const movement = currentWheelSwipe() ?? heldKey();
  if (movement && latest?.movement === movement && isNewestGesture(latest.history)) return latest.history;
  const history = beginHistoryGesture(label);
  latest = movement && { movement, history };
  return history;
}
