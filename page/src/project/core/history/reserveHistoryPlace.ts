import { currentProjectSession } from "../projectSession.ts";
import { beginHistoryGesture, gestureStateOf, type HistoryGesture } from "./historyGesture.ts";
import { recordHistoryStep } from "./recordHistoryStep.ts";
import type { HistoryLabel } from "./undoHistory.ts";

export interface HistoryPlace {
  /** For the changes that belong there. */
  readonly gesture: HistoryGesture;
  /** When they have been made, or have come to nothing. */
  release(): void;
}

/** Does what takes a while, and is undone as if it had been done at once. */
export async function inHistoryPlace<Result>(
  label: HistoryLabel,
  work: (gesture: HistoryGesture) => Promise<Result>,
): Promise<Result> {
  const place = reserveHistoryPlace(label);
  try {
    return await work(place.gesture);
  } finally {
    place.release();
  }
}

/**
 * For what the user has done by now and takes long to be saved, such as a take. An undo that is pressed for it waits, and
 * takes back nothing else if nothing comes of it. What he edits meanwhile comes after it, and can be undone at once.
 */
export function reserveHistoryPlace(label: HistoryLabel): HistoryPlace {
  const session = currentProjectSession();
  const gesture = beginHistoryGesture(label);
  const settle = session && recordHistoryStep(session, crypto.randomUUID(), { label, gesture });
  const entry = gestureStateOf(gesture)?.entry;
  if (entry) Object.assign(entry, { isReserved: true, chosenBefore: null });
  // While one is open, every undo waits.
  gesture.seal();
  return {
    gesture,
    release() {
      if (entry) entry.isReserved = false;
      settle?.({ status: "rejected" });
    },
  };
}
